import { type ReactNode, useState } from 'react'
import type { KitInput, RecoveryKit } from '../../shared/schemas/kits.ts'
import type { JoinAnswer } from '../../shared/schemas/sharing.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { cn } from '../foundation/controls/cn.ts'
import { Input } from '../foundation/controls/Input.tsx'
import { Label } from '../foundation/controls/Label.tsx'
import { isComposing } from '../foundation/controls/openLayers.ts'
import { Radio, RadioGroup } from '../foundation/controls/RadioGroup.tsx'
import { Textarea } from '../foundation/controls/Textarea.tsx'
import { GuideLink } from '../foundation/guides/GuideLink.tsx'
import { useLibraries } from '../foundation/state/useLibraries.tsx'
import { ApprovalCode } from './ApprovalCode.tsx'
import { findInvite, INVITE_START } from './findInvite.ts'
import { FolderPicker } from './folders/FolderPicker.tsx'
import { KeepLocalCopyNote } from './folders/KeepLocalCopyNote.tsx'
import { KitInputFields } from './kits/KitInputFields.tsx'
import { RecoveryKitStep } from './kits/RecoveryKitStep.tsx'
import { DialogButtons, SharingDialog } from './SharingDialog.tsx'
import { declinedIn } from './standing.ts'
import { useCatchUp } from './useCatchUp.ts'
import { useChange } from './useChange.ts'

type Who = 'mine' | 'lost' | 'new'

const WHO: readonly { value: Who; label: string; detail: string }[] = [
  {
    value: 'new',
    label: 'No, I’m new here',
    detail: 'The primary owner checks it’s you with a quick call, then approves you.',
  },
  {
    value: 'mine',
    label: 'Yes, this is another of my computers',
    detail:
      'One of your other computers confirms this one is yours, then the primary owner approves it.',
  },
  {
    value: 'lost',
    label: 'Yes, but I’ve lost every computer I used it on',
    detail:
      'The primary owner checks it’s you with a quick call, then puts you back with the same name and role. Your old computers are removed from the library.',
  },
]

interface Joined extends JoinAnswer {
  who: Who
  /** By the recovery kit. */
  restored?: boolean
  /** It is in already, and waits for nobody. */
  approved?: boolean
}

/** Asks a team library's primary owner to take this computer in. */
export function JoinLibraryDialog({ onClose }: { onClose: () => void }) {
  const { entries, refresh } = useLibraries()
  const catchUp = useCatchUp()
  const [step, setStep] = useState<'invite' | 'folder' | 'who'>('invite')
  const [invite, setInvite] = useState('')
  const [folder, setFolder] = useState<string | null>(null)
  const [who, setWho] = useState<Who | null>(null)
  const [lostName, setLostName] = useState('')
  const [usesKit, setUsesKit] = useState(false)
  const [kitInput, setKitInput] = useState<KitInput | null>(null)
  const [kit, setKit] = useState<RecoveryKit | null>(null)
  const [joined, setJoined] = useState<Joined | null>(null)
  const { change, running, problem } = useChange(folder)
  const found = findInvite(invite)
  const name = found?.name || 'the library'
  const withKit = who === 'mine' && usesKit

  function ask() {
    if (!folder || !who || !found) return
    const place = { location: folder, invite: found.line }
    if (withKit) {
      if (!kitInput) return
      void change({
        send: () => apiClient.libraries.restore({ ...place, kit: kitInput }),
        keep: (answer) => setJoined({ ...answer, who, restored: true }),
        follow: catchUp,
      })
    } else {
      void change({
        send: () =>
          apiClient.libraries.join({
            ...place,
            alreadyMember: who !== 'new',
            ...(who === 'lost' && { lostEveryPc: true, name: lostName.trim() }),
          }),
        async keep(answer) {
          const kit = who === 'mine' ? null : await apiClient.identity.takePendingKit()
          setJoined({ ...answer, who })
          const others = kit?.newKitFor ?? (who === 'lost' ? [] : null)
          setKit(kit && others ? { ...kit, newKitFor: [...others, name] } : kit)
        },
        follow: refresh,
      })
    }
  }

  const frame = { onClose, problem }
  if (kit) {
    return (
      <SharingDialog {...frame} title="Save your recovery kit">
        <RecoveryKitStep kit={kit} reason="team" onDone={() => setKit(null)} />
      </SharingDialog>
    )
  }
  if (joined) {
    const isIn = entries.some((it) => it.library.id === joined.libraryId && it.sync?.member)
    const declined = isIn ? null : declinedIn(entries, joined.libraryId)
    const waiting = declined ? 'Your request was declined' : 'Your approval code'
    const title = isIn ? `You’re in ${name}` : waiting
    return (
      <SharingDialog {...frame} title={joined.approved ? `${name} is restored` : title}>
        {declined ? (
          <p role="status">{declined}</p>
        ) : (
          <JoinedStep joined={joined} isIn={isIn} name={name} />
        )}
        <DialogButtons guides={joined.restored ? [] : ['approve-device']}>
          <Button autoFocus onClick={onClose}>
            Close
          </Button>
        </DialogButtons>
      </SharingDialog>
    )
  }
  if (step === 'invite') {
    return (
      <SharingDialog
        {...frame}
        title="Join a team library"
        description="Paste the invite the library’s owner sent you. They also share the library’s folder with you in their cloud storage."
      >
        <div className="flex flex-col gap-1.5">
          <Label htmlFor="join-invite">Invite</Label>
          <Textarea
            id="join-invite"
            autoFocus
            rows={3}
            spellCheck={false}
            value={invite}
            onChange={(event) => setInvite(event.target.value)}
            onKeyDown={(event) => {
              if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return
              event.preventDefault()
              if (found) setStep('folder')
            }}
            className="text-small"
          />
          {invite.trim() !== '' && !found && (
            <p className="text-caption text-text-3">
              An invite begins with “{INVITE_START}”. Paste all of it.
            </p>
          )}
        </div>
        <DialogButtons guides={['team-libraries']}>
          <Button disabled={!found} onClick={() => setStep('folder')}>
            Next
          </Button>
        </DialogButtons>
      </SharingDialog>
    )
  }
  if (step === 'folder') {
    return (
      <SharingDialog
        {...frame}
        title="Join a team library"
        description={`Choose the folder ${name} was shared through, as it appears on this computer in your cloud storage.`}
      >
        <FolderPicker
          autoFocus
          value={folder}
          onChange={setFolder}
          title="Choose the library’s folder"
        />
        <KeepLocalCopyNote path={folder} />
        <DialogButtons>
          <Button variant="outline" onClick={() => setStep('invite')}>
            Back
          </Button>
          <Button
            key={folder}
            autoFocus={folder !== null}
            variant={folder ? 'default' : 'outline'}
            disabled={!folder}
            onClick={() => setStep('who')}
          >
            Next
          </Button>
        </DialogButtons>
      </SharingDialog>
    )
  }
  const isReady =
    who !== null && (!withKit || kitInput !== null) && (who !== 'lost' || lostName.trim() !== '')
  return (
    <SharingDialog {...frame} title="Join a team library" onSubmit={ask}>
      <div>
        <p className="mb-2 font-medium">Have you used this library before?</p>
        <RadioGroup
          aria-label="Have you used this library before?"
          value={who}
          onValueChange={(value) => setWho(value as Who)}
          className="gap-0 divide-y rounded-card border border-line-2"
        >
          {WHO.map(({ value, label, detail }) => (
            <div
              key={value}
              className={cn(
                'px-3 py-1.5 first:rounded-t-card last:rounded-b-card',
                value === who && 'bg-tint',
              )}
            >
              <Radio value={value} autoFocus={value === (who ?? WHO[0]?.value)}>
                <span className="block">{label}</span>
                <span className="block text-caption text-text-3">{detail}</span>
              </Radio>
            </div>
          ))}
        </RadioGroup>
      </div>
      {who === 'lost' && (
        <div className="flex flex-col gap-1.5">
          <Label htmlFor="join-name">Your name, as your team knows you</Label>
          <Input
            id="join-name"
            maxLength={80}
            value={lostName}
            onChange={(event) => setLostName(event.target.value)}
          />
          <p className="text-caption text-text-3">
            Only the library’s computers can read it. The primary owner still checks it’s you on the
            call.
          </p>
          <GuideLink slug="lost-device" />
        </div>
      )}
      {who !== 'lost' && !(who === 'mine' && usesKit) && (
        <Button
          variant="ghost"
          size="sm"
          // Its room is there from the start, so that no button moves with the first answer.
          className={cn('-my-3 -ml-3 self-start text-accent', who !== 'mine' && 'invisible')}
          onClick={() => setUsesKit(true)}
        >
          Lost your other computers? Use your recovery kit instead
        </Button>
      )}
      {who === 'mine' && usesKit && (
        <div className="flex flex-col gap-3 rounded-card border p-3">
          <p>Only if none of your other computers is available.</p>
          <KitInputFields brought={kitInput} onChange={setKitInput} disabled={running} />
          <GuideLink slug="lost-device" />
        </div>
      )}
      <DialogButtons guides={['second-pc']}>
        <Button variant="outline" disabled={running} onClick={() => setStep('folder')}>
          Back
        </Button>
        <Button
          type="submit"
          variant={isReady ? 'default' : 'outline'}
          busy={running}
          disabled={!isReady}
        >
          Ask to join
        </Button>
      </DialogButtons>
    </SharingDialog>
  )
}

const NEXT: Record<Who, string> = {
  mine: 'On your other computer, open Notifications. Check the code there matches this one and approve it there. If somebody else is the primary owner, they then approve it with one click.',
  lost: 'Ask the primary owner to call you. They check this code matches the one on their screen, then put you back with your name and role.',
  new: 'The primary owner will call you to check the code matches before approving you.',
}

interface JoinedStepProps {
  joined: Joined
  /** The answer came while the dialog was open. */
  isIn: boolean
  name: string
}

function JoinedStep({ joined, isIn, name }: JoinedStepProps): ReactNode {
  const { approved, restored, approvalCode, pc, who } = joined
  if (approved) {
    return <p data-join-restored>You’re back in. {name} is syncing to this computer now.</p>
  }
  if (isIn) return <p role="status">{name} is syncing to this computer now.</p>
  const intro = restored
    ? 'Your recovery kit proved it’s you. The primary owner approves this computer with one click; their computer shows this code:'
    : 'Your request is in the library’s folder. When the primary owner’s computer picks it up, it shows this same code:'
  return (
    <div data-join-waiting className="flex flex-col gap-4">
      <p className="text-text-2">{intro}</p>
      <ApprovalCode code={approvalCode} pc={pc} />
      {!restored && <p className="font-medium">{NEXT[who]}</p>}
      <p className="text-text-2">
        {restored
          ? `You can close this. ${name} starts syncing as soon as you’re approved.`
          : `You can close this. The code stays in Settings → Libraries & sharing until you’re approved in ${name}, and then its prompts appear.`}
      </p>
    </div>
  )
}
