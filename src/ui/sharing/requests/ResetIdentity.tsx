import type { ReactNode } from 'react'
import type { LibraryMember, RequestView } from '../../../shared/schemas/sharing.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { Label } from '../../foundation/controls/Label.tsx'
import { OptionSelect } from '../../foundation/controls/OptionSelect.tsx'
import { DialogButtons, DialogStep } from '../SharingDialog.tsx'
import { membersNamed, suggestedMember } from './suggestedMember.ts'

interface ResetIdentityProps {
  library: string
  code: ReactNode
  running: boolean
  request: RequestView | undefined
  members: readonly LibraryMember[]
  pickedId: string | null
  onPick: (memberId: string) => void
  /** The button before the one that resets. */
  first: ReactNode
  onReset: (memberId: string) => void
}

/** Gives a member who has lost every computer their place back, on a new one. */
export function ResetIdentity(props: ResetIdentityProps) {
  const { library, request, members, pickedId, onPick, code, first, running, onReset } = props
  const candidates = members.filter(({ removed, primary }) => !removed && !primary)
  const chosenId = pickedId ?? suggestedMember(members, request)?.memberId
  const member = candidates.find(({ memberId }) => memberId === chosenId)
  const name = member?.name
  return (
    <>
      <DialogStep
        title={name ? `Reset ${name}’s identity` : 'Reset identity'}
        description={library}
      />
      <p className="font-medium">
        Call {name ?? 'them'} first and compare the approval code on their screen with this one:
      </p>
      {code}
      {request?.givenName && <p>They say they’re {request.givenName}.</p>}
      {!request?.memberId && (
        <div className="flex flex-col gap-1.5">
          <Label htmlFor="reset-member">Who is this?</Label>
          <OptionSelect
            id="reset-member"
            placeholder="Choose the member you spoke to"
            value={member?.memberId ?? ''}
            options={candidates.map((each) => ({
              value: each.memberId,
              label: membersNamed(members, each.name).length > 1 ? withComputers(each) : each.name,
            }))}
            onChange={onPick}
          />
          {request?.outcome === 'reset' && (
            <p className="text-caption text-text-3">
              Not in this list any more? Decline, and ask them to join again with “No, I’m new
              here”.
            </p>
          )}
        </div>
      )}
      <p className="text-text-3">
        Resetting is immediate: {name ? `${name} keeps` : 'they keep'} the same name and role on
        this new computer, their old computers are removed from {library}, and History marks the
        reset.
      </p>
      <DialogButtons guides={['lost-device']}>
        {first}
        <Button
          busy={running}
          disabled={!member}
          onClick={() => member && onReset(member.memberId)}
        >
          Reset identity
        </Button>
      </DialogButtons>
    </>
  )
}

/** Of whoever has none left there, those that were removed. */
function withComputers({ name, devices }: LibraryMember): string {
  const present = devices.filter(({ revoked }) => !revoked)
  const pcs = (present.length > 0 ? present : devices).map(({ pc }) => pc)
  return `${name} (${pcs.join(', ')})`
}
