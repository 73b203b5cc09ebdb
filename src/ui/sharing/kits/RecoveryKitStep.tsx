import { Check } from 'lucide-react'
import { type FormEvent, type ReactNode, useId, useState } from 'react'
import type { RecoveryKit } from '../../../shared/schemas/kits.ts'
import { listWords } from '../../../shared/text/listWords.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { Input } from '../../foundation/controls/Input.tsx'
import { Message } from '../../foundation/controls/Message.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useAnswer } from '../../foundation/useAnswer.ts'
import { useRequest } from '../../foundation/useRequest.ts'
import { CopyButton } from '../CopyButton.tsx'
import { DialogButtons } from '../SharingDialog.tsx'
import { useChange } from '../useChange.ts'
import { kitCheckMatches } from './kitCheckMatches.ts'

type KitReason = 'team' | 'personal-sync' | 'backups' | 'app-lock' | 'copy' | 'new-identity'

const SAFE_PLACES =
  'Keep both somewhere safe, away from this computer, for example the file on a USB stick and the code in your password manager.'

function introOf(reason: KitReason, libraries: readonly string[]): string {
  switch (reason) {
    case 'new-identity': {
      const where = libraries.length > 0 ? ` in ${listWords(libraries)}` : ''
      return `This new recovery kit takes the place of your old one${where}. Save it, and keep the file and its code somewhere safe, away from this computer.`
    }
    case 'app-lock':
      return `Your recovery kit is a spare copy of your keys: a file and a code. If you forget your App Lock password, the kit gets you back in. ${SAFE_PLACES}`
  }
  return `Your recovery kit is a spare copy of your keys: a file and a code. You’ll only need it if you ever lose every computer you use Brindlewick on. ${SAFE_PLACES}`
}

interface RecoveryKitStepProps {
  kit: RecoveryKit
  reason: KitReason
  onDone: () => void
}

/** Goes on once the person has both halves of a new kit. */
export function RecoveryKitStep({ kit, reason, onDone }: RecoveryKitStepProps) {
  const id = useId()
  const { entries, refresh } = useLibraries()
  const file = useRequest('The kit file couldn’t be saved there. Try another place.')
  const [isSaved, setSaved] = useState(false)
  const [typed, setTyped] = useState('')
  const { change, running, problem } = useChange()

  async function saveFile() {
    const contents = JSON.stringify(kit.file, null, 2)
    const saved = await window.brindleWick!.saveFile(
      'Save your recovery kit',
      kit.fileName,
      contents,
      'json',
    )
    if (saved) setSaved(true)
  }

  function goOn(event: FormEvent) {
    event.preventDefault()
    if (!isSaved) return file.setProblem('Save the kit file first (step 1).')
    if (!kitCheckMatches(kit.code, typed)) {
      return file.setProblem(
        'That doesn’t match the last 4 characters of the code. Check step 3 and try again.',
      )
    }
    void change({ send: apiClient.identity.confirmKit, keep: onDone, follow: refresh })
  }

  const groups = kit.code.split(' ')
  const hasPersonal = entries.some(
    ({ library, sync }) => library.kind === 'personal' && sync?.member,
  )
  return (
    <form onSubmit={goOn} className="flex flex-col gap-4">
      <p className="-mt-3 text-pretty text-text-2">{introOf(reason, kit.newKitFor ?? [])}</p>
      {(reason === 'personal-sync' || reason === 'backups') && (
        <Message kind="warning">
          Your personal library can’t be recovered if you lose every computer and this kit. Nobody
          else can open it, Brindlewick included.
        </Message>
      )}
      {reason === 'team' && kit.newKitFor && (
        <p className="text-pretty text-text-2">
          This one is for {listWords(kit.newKitFor)}. If you had a kit before, keep it, too: your
          other libraries still open with that.
        </p>
      )}
      {reason === 'new-identity' && !hasPersonal && (
        <Message kind="warning">
          Does another computer of yours have more libraries? This kit doesn’t open those yet, and
          your old one still does.
        </Message>
      )}
      {reason === 'new-identity' && <OldKitNotes libraries={kit.oldKitFor ?? []} />}
      <ol className="flex flex-col gap-4">
        <Step number={1} title="Save the kit file">
          <div className="flex items-center gap-2.5">
            <Button
              variant={isSaved ? 'outline' : 'default'}
              size="sm"
              autoFocus
              busy={file.running}
              onClick={() => file.run(saveFile)}
            >
              Save kit file…
            </Button>
            <span role="status" className="flex items-center gap-1 text-accent">
              {isSaved && (
                <>
                  <Check aria-hidden className="size-3.5" />
                  Saved
                </>
              )}
            </span>
          </div>
        </Step>
        <Step number={2} title="Write down the code">
          <p className="text-text-2">It’s shown only now. Brindlewick doesn’t keep a copy.</p>
          <div className="mt-1.5 flex items-center rounded-card border border-line-2 px-3 py-2">
            <p className="flex-1 font-mono text-[15px] font-medium [word-spacing:0.4em] select-all">
              {groups.slice(0, 4).join(' ')} <br />
              {groups.slice(4).join(' ')}
            </p>
            <CopyButton text={kit.code} />
          </div>
          <p className="mt-1 text-caption text-text-3">The code has no zeros.</p>
        </Step>
        <Step
          number={3}
          title={
            <label htmlFor={id}>
              To check you wrote it down, type the last 4 characters of the code
            </label>
          }
        >
          <Input
            id={id}
            maxLength={4}
            autoComplete="off"
            spellCheck={false}
            value={typed}
            onChange={(event) => {
              file.setProblem('')
              setTyped(event.target.value)
            }}
            className="mt-0.5 w-20 font-mono uppercase"
          />
        </Step>
      </ol>
      <FieldError className="text-small">{file.problem || problem}</FieldError>
      <DialogButtons guides={['recovery-kit']}>
        <Button type="submit" variant={isSaved ? 'default' : 'outline'} busy={running}>
          I’ve saved my kit
        </Button>
      </DialogButtons>
    </form>
  )
}

/** What the kit from before is still good for, said before anybody throws it away. */
function OldKitNotes({ libraries }: { libraries: readonly string[] }) {
  const { answer: backups } = useAnswer(apiClient.backup.status, [])
  const names = listWords(libraries)
  return (
    <>
      {libraries.length > 0 && (
        <Message kind="warning">
          Keep your old kit, too: {names} can’t be told of the new one from here. If the approving
          computer there is lost, only the old kit makes another one the approving computer.
        </Message>
      )}
      {backups?.folder && (
        <p className="text-pretty text-text-2">
          {backups.frequency === 'off'
            ? 'Automatic backups are off, so the backups you have need the old kit on a new computer. For one that this kit opens, choose “Back up now” in Settings → Backup & data.'
            : 'Brindlewick now makes a backup that this kit opens. Those from before need the old kit on a new computer.'}
        </p>
      )}
    </>
  )
}

interface StepProps {
  number: number
  title: ReactNode
  children: ReactNode
}

function Step({ number, title, children }: StepProps) {
  return (
    <li className="flex gap-2">
      <span className="w-4 shrink-0 text-text-2">{number}.</span>
      <div className="min-w-0 flex-1">
        <div className="mb-1 font-medium">{title}</div>
        {children}
      </div>
    </li>
  )
}
