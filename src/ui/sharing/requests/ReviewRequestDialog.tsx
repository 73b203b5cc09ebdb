import { type ReactNode, useState } from 'react'
import { approvalCode } from '../../../shared/approvalCode.ts'
import type { GuideSlug } from '../../../shared/help/sections.ts'
import { type LibraryRole, PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import type { NotificationItem } from '../../../shared/schemas/notifications.ts'
import type { ApproveOptions } from '../../../shared/schemas/sharing.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useAnswer } from '../../foundation/useAnswer.ts'
import { ApprovalCode } from '../ApprovalCode.tsx'
import { DialogButtons, DialogStep, SharingDialog } from '../SharingDialog.tsx'
import { standingIn } from '../standing.ts'
import { useChange } from '../useChange.ts'
import { AddMember } from './AddMember.tsx'
import { ResetIdentity } from './ResetIdentity.tsx'

/** What a request wants to have answered, and how. */
interface Review {
  title: string
  guide: GuideSlug
  body: ReactNode
  buttons: ReactNode
}

interface ReviewRequestDialogProps {
  /** The notification that asked for the answer. */
  item: NotificationItem
  onClose: () => void
}

/** Answers a computer that wants to be in a library. */
export function ReviewRequestDialog({ item, onClose }: ReviewRequestDialogProps) {
  const { entries, refresh } = useLibraries()
  const { code, libraryName, message } = item
  const libraryId = item.libraryId ?? ''
  const deviceId = String(item.data.key ?? '')
  const outcome = String(item.data.detail ?? '')
  const library = libraryName ?? 'the library'
  const isVouch = code === 'vouch'
  const isPersonal = libraryId === PERSONAL_LIBRARY_ID

  const { answer: request, loading: isReading } = useAnswer(
    () => apiClient.libraries.request(libraryId, deviceId),
    [libraryId, deviceId],
  )
  const { answer: members = [], loading: areMembersLoading } = useAnswer(
    async () => (isVouch ? [] : apiClient.libraries.members(libraryId)),
    [libraryId, isVouch],
  )
  const [step, setStep] = useState<'ask' | 'add' | 'reset'>(outcome === 'reset' ? 'reset' : 'ask')
  // What was filled in stays for who goes back a step.
  const [typedName, setTypedName] = useState<string | null>(null)
  const [role, setRole] = useState<LibraryRole>('editor')
  const [pickedId, setPickedId] = useState<string | null>(null)
  const { change, running, problem } = useChange()

  const answer = (send: () => Promise<unknown>) => change({ send, keep: onClose, follow: refresh })
  const approve = (options: ApproveOptions = {}) =>
    answer(() => apiClient.libraries.approve(libraryId, deviceId, options))
  const decline = () => answer(() => apiClient.libraries.decline(libraryId, deviceId))

  // The person who answers is one of them.
  const hasOthers = members.filter(({ removed }) => !removed).length > 1

  const shownCode = <ApprovalCode code={approvalCode(deviceId)} pc={request?.pc} />
  const button = (label: string, onClick: () => void, isNext = false) => (
    <Button variant={isNext ? 'default' : 'outline'} disabled={running} onClick={onClick}>
      {label}
    </Button>
  )

  function review(): Review {
    if (isVouch) {
      return {
        title: 'Is this your computer?',
        guide: 'second-pc',
        body: (
          <>
            <p>
              A computer wants to join {library} as someone already in it. If it’s your new
              computer, check the code on its screen matches this one:
            </p>
            {shownCode}
            <p className="text-text-3">The primary owner then approves it with one click.</p>
            {!isPersonal && (
              <GivesAway>Choose “Not mine”, and ask them to choose “No, I’m new here”.</GivesAway>
            )}
          </>
        ),
        buttons: (
          <>
            {button('Not mine', onClose)}
            {button(
              'This is my computer',
              () => answer(() => apiClient.libraries.vouch(libraryId, deviceId)),
              isPersonal,
            )}
          </>
        ),
      }
    }
    switch (outcome) {
      case 'attach':
        return {
          title: request?.isOwn ? 'Approve another computer' : 'Approve a member’s new computer',
          guide: 'approve-device',
          body: (
            <>
              <p>{message}</p>
              {shownCode}
              {!request?.hasNewKit && (
                <p className="text-text-3">
                  {request?.isOwn
                    ? 'Approve it only if its screen shows this code: it gets your name and your rights.'
                    : 'It keeps that member’s name and role. Approving is one click, no call needed.'}
                </p>
              )}
            </>
          ),
          buttons: (
            <>
              {button('Decline', decline)}
              {button('Approve', () => approve(), true)}
            </>
          ),
        }
      case 'waiting-for-voucher':
        return {
          title: isPersonal ? 'Is this your computer?' : 'A computer is waiting to be confirmed',
          guide: 'second-pc',
          body: (
            <>
              <p>
                {isPersonal
                  ? 'A computer wants to join your personal library. If it’s your new computer, check the code on its screen matches this one:'
                  : `This computer says it belongs to someone already in ${library}. If it’s your own new computer, check the code on its screen matches this one:`}
              </p>
              {shownCode}
              {!isPersonal && (
                <GivesAway>Decline, and ask them to choose “No, I’m new here”.</GivesAway>
              )}
              {(isPersonal || hasOthers) && (
                <p className="text-text-3">
                  {isPersonal
                    ? '“This is my computer” adds it straight away.'
                    : 'Another member’s? One of their other computers confirms it first; then you approve it with one click.'}
                </p>
              )}
            </>
          ),
          buttons: (
            <>
              {button('Decline', decline)}
              {button('This is my computer', () => approve({ asMine: true }), isPersonal)}
            </>
          ),
        }
      case 'new-kit': {
        const member = members.find(({ memberId }) => memberId === request?.memberId)
        return {
          title: 'A member made a new recovery kit',
          guide: 'recovery-kit',
          body: (
            <>
              <p>{message}</p>
              {member?.keysRetired && (
                <p>
                  One of their computers was removed while it still held their keys. Approving this
                  replaces those keys, so that computer is locked out for good.
                </p>
              )}
              {shownCode}
            </>
          ),
          buttons: (
            <>
              {button('Decline', decline)}
              {button('Approve', () => approve(), true)}
            </>
          ),
        }
      }
      // Only told here: it is answered by the steps below, on the approving computer.
      case 'reset':
        return {
          title: 'Identity reset request',
          guide: 'lost-device',
          body: (
            <>
              <p>{message}</p>
              {shownCode}
            </>
          ),
          buttons: button('Decline', decline),
        }
      case 'new-member':
        return {
          title: `Someone asked to join ${library}`,
          guide: 'approve-device',
          body: (
            <>
              <p>
                <strong className="font-medium">
                  {hasOthers
                    ? 'Is this an existing member’s new computer?'
                    : 'Is this another computer of your own?'}
                </strong>{' '}
                {hasOthers
                  ? 'Decline, and have them choose “Yes, this is another of my computers” there, or use Reset identity if they’ve lost everything.'
                  : 'Decline, and choose “Yes, this is another of my computers” there.'}
              </p>
              {shownCode}
            </>
          ),
          buttons: (
            <>
              {button('Decline', decline)}
              {hasOthers && button('Reset identity', () => setStep('reset'))}
              {button('No, it’s someone new', () => setStep('add'), true)}
            </>
          ),
        }
    }
    return {
      title: 'A request to join didn’t check out',
      guide: 'approve-device',
      body: <p>{message}</p>,
      buttons: button('Ignore it', decline, true),
    }
  }

  // What is asked depends on both, and no button may move once it is there.
  if (isReading || areMembersLoading) return null
  const entry = entries.find((each) => each.library.id === libraryId)
  const elsewhere = entry && !isVouch ? standingIn(entry).elsewhere : null
  const isNew = outcome === 'new-member'
  const back = button('Back', () => setStep('ask'))
  function content() {
    const isReset = step === 'reset' && (isNew || outcome === 'reset')
    if (isReset && !elsewhere) {
      return (
        <ResetIdentity
          library={library}
          request={request}
          members={members}
          code={shownCode}
          first={isNew ? back : button('Decline', decline)}
          running={running}
          pickedId={pickedId}
          onPick={setPickedId}
          onReset={(memberId) => approve({ resetMember: memberId })}
        />
      )
    }
    if (isNew && step === 'add' && !elsewhere) {
      return (
        <AddMember
          library={library}
          name={typedName ?? request?.givenName ?? ''}
          role={role}
          onName={setTypedName}
          onRole={setRole}
          code={shownCode}
          back={back}
          running={running}
          onAdd={(displayName) => approve({ displayName, role })}
        />
      )
    }
    const { title, guide, body, buttons } = review()
    return (
      <>
        <DialogStep title={title} description={!title.includes(library) && library} />
        {body}
        {elsewhere && (
          <>
            <p>
              Approve this from {elsewhere}, the computer that approves changes to who is in{' '}
              {library}.
            </p>
            <p className="text-text-3">
              If that computer is lost or broken, open {library} in Settings → Libraries & sharing
              and take its place with your recovery kit.
            </p>
          </>
        )}
        <DialogButtons guides={elsewhere ? [guide, 'primary-owner'] : [guide]}>
          {elsewhere ? button('Close', onClose) : buttons}
        </DialogButtons>
      </>
    )
  }
  return (
    <SharingDialog onClose={onClose} problem={problem} closesOutside quiet>
      {content()}
    </SharingDialog>
  )
}

/** What “This is my computer” does in a team library, and what to do with somebody new. */
function GivesAway({ children }: { children: string }) {
  return (
    <p>
      <strong className="font-medium">Only for a computer of your own:</strong> it gets your name
      and your rights. Somebody new? {children}
    </p>
  )
}
