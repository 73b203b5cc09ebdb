import { type ReactNode, useState } from 'react'
import type { GuideSlug } from '../../../shared/help/sections.ts'
import type { Library } from '../../../shared/items.ts'
import type { LibraryMember, MemberDevice } from '../../../shared/schemas/sharing.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { RetryMessage } from '../../foundation/controls/RetryMessage.tsx'
import { Segments } from '../../foundation/controls/Segments.tsx'
import { nameInText } from '../../foundation/nameInText.ts'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useLibraryDialogs } from '../../foundation/state/useLibraryDialogs.tsx'
import { useSettings } from '../../foundation/state/useSettings.tsx'
import { useAnswer } from '../../foundation/useAnswer.ts'
import { DialogButtons, SharingDialog } from '../SharingDialog.tsx'
import { useChange } from '../useChange.ts'

/** What becomes of a computer that a thief may have let in. */
type Fate = 'stays' | 'goes'

interface RemoveComputerDialogProps {
  library: Library
  member: LibraryMember
  device: MemberDevice
  /** Two copies of it are writing, and the person may want to keep one. */
  isCopied: boolean
  onClose: () => void
  onRemoved: () => void
}

/**
 * Takes a computer out of a library. It still has its person's keys, so those are replaced. The person is asked
 * about each computer that it has let in, or that came in with its keys.
 */
export function RemoveComputerDialog(props: RemoveComputerDialogProps) {
  const { library, member, device, isCopied, onClose, onRemoved } = props
  const { pc, deviceId } = device
  const { name } = member
  const { open } = useLibraryDialogs()
  const { entries } = useLibraries()
  const { appLockEnabled } = useSettings().settings
  const { change, running, problem } = useChange()
  const isMine = member.devices.some(({ thisDevice }) => thisDevice)
  const along = useAnswer(
    () => apiClient.libraries.vouchedBy(library.id, deviceId),
    [library.id, deviceId],
  )
  const { doubtful = [] } = along.answer ?? {}
  const [fates, setFates] = useState<Record<string, Fate>>({})
  const withFate = (fate: Fate) =>
    doubtful.map((each) => each.deviceId).filter((id) => fates[id] === fate)
  const going = [deviceId, ...withFate('goes')]
  const whose = isMine ? 'your' : `${name}’s`
  const others = member.devices.filter((each) => !each.revoked && !going.includes(each.deviceId))

  function remove(deviceIds: string[], asCopy = false) {
    const known = asCopy ? [] : withFate('stays')
    void change({
      send: () => apiClient.libraries.revokeDevices(library.id, deviceIds, { asCopy, known }),
      async keep() {
        if (isMine && !asCopy) await replaceKeys()
        onRemoved()
      },
    })
  }
  /** At once: until then the removed computer can still read. */
  async function replaceKeys() {
    const request = { kind: 'kit', mode: 'replace' } as const
    // With App Lock on the dialog asks for its password first.
    const kit = appLockEnabled
      ? undefined
      : await apiClient.identity.newKit({ newIdentity: true }).catch(() => undefined)
    open(kit ? { ...request, kit } : request)
  }

  function nextText(): string {
    if (isMine) {
      return 'Next, Brindlewick makes you new keys and a new recovery kit. Save the kit somewhere safe; your old kit then opens only backups from before.'
    }
    if (others[0]) {
      return `${name}’s other computer, ${others[0].pc}, asks them to replace their keys and save a new recovery kit. You then approve it with one click. Until then, their old recovery kit opens nothing new.`
    }
    return `${name} has no other computer in this library. When they set up a new computer and are asked “Have you used this library before?”, they choose “Yes, but I’ve lost every computer I used it on”, and you reset their identity after a quick call to compare the approval code.`
  }

  const replaces = (label: string, look: 'destructive' | 'outline') => (
    <Button
      variant={look}
      busy={running}
      // Without these answers a computer that a thief let in would stay.
      disabled={!along.answer || doubtful.some((each) => !fates[each.deviceId])}
      onClick={() => remove(going)}
    >
      {label}
    </Button>
  )
  const frame = (
    title: string,
    description: string,
    guides: GuideSlug[],
    body: ReactNode,
    buttons: ReactNode,
  ) => (
    <SharingDialog
      title={title}
      description={description}
      onClose={onClose}
      closesOutside
      locked={running}
      problem={problem}
    >
      {body}
      {doubtful.length > 0 && (
        <>
          <p>
            {doubtful.length === 1 ? 'This computer was' : 'These computers were'} let in by {pc},
            or came in with {whose} keys. If {pc} was stolen, the thief could have done that.
            Removing is final, so{' '}
            {isMine ? 'say which are yours' : `ask ${name} first which are theirs`}.
          </p>
          <ul className="flex flex-col gap-2">
            {doubtful.map((each) => (
              <li key={each.deviceId} className="flex flex-wrap items-center justify-between gap-2">
                {each.pc}
                <Segments<Fate | ''>
                  label={each.pc}
                  segments={[
                    { value: 'stays', label: isMine ? 'It’s mine' : `It’s ${name}’s` },
                    { value: 'goes', label: 'Remove it too' },
                  ]}
                  value={fates[each.deviceId] ?? ''}
                  onChange={(fate) => fate && setFates({ ...fates, [each.deviceId]: fate })}
                  disabled={running}
                />
              </li>
            ))}
          </ul>
          {[...new Set(doubtful.map(({ note }) => note))].map(
            (note) => note && <p key={note}>{note}</p>,
          )}
        </>
      )}
      {along.problem && (
        <RetryMessage onRetry={along.reload}>
          Brindlewick can’t tell which other computers this one approved, so it removes nothing yet.{' '}
          {along.problem}
        </RetryMessage>
      )}
      <DialogButtons guides={guides}>
        <Button variant="outline" autoFocus disabled={running} onClick={onClose}>
          Cancel
        </Button>
        {buttons}
      </DialogButtons>
    </SharingDialog>
  )

  if (isCopied) {
    return frame(
      `Two copies of ${pc} are writing`,
      library.name,
      ['lost-device', 'sync-problems'],
      <>
        <p>
          This happens when a computer’s disk is copied, or restored from an old backup.{' '}
          {isMine ? 'Do you recognize both copies?' : `Ask ${name} if they recognize both copies.`}
        </p>
        <p>
          <strong>Keep one copy</strong>: the old computer is removed, the copy{' '}
          {isMine ? 'you keep' : `${name} keeps`} joins again with one click, and {whose} keys stay
          as they are.
        </p>
        <p>
          <strong>I don’t recognize this copy</strong>: someone else may have copied the disk. The
          computer is removed like a stolen one, and {whose} keys are replaced. {nextText()}
        </p>
      </>,
      <>
        {replaces('I don’t recognize this copy', 'outline')}
        <Button variant="outline" disabled={running} onClick={() => remove([deviceId], true)}>
          Keep one copy
        </Button>
      </>,
    )
  }
  return frame(
    `Remove ${nameInText(pc)} from ${nameInText(library.name)}?`,
    'It stops getting new changes straight away.',
    ['lost-device', 'recovery-kit'],
    <>
      <p>
        That computer still holds {whose} keys, so removing it also replaces them. That is the only
        way to lock a lost or stolen computer out for good. What is on it already can still be read
        there{isMine && ', and API keys still work: delete those on the providers’ websites'}.
      </p>
      <p>{nextText()}</p>
      {member.role !== 'reader' && (
        <p>
          What it changed last may still be on its way. If it arrives, Notifications offers to take
          it in.
        </p>
      )}
      {isMine && entries.filter(({ sync }) => sync?.member).length > 1 && (
        <p>
          It is also removed from your other libraries where this computer may do that.
          Notifications names those where it is still in, and who can remove it there.
        </p>
      )}
    </>,
    replaces('Remove and replace keys', 'destructive'),
  )
}
