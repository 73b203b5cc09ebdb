import { Check, Laptop } from 'lucide-react'
import { useState } from 'react'
import type { LibraryRole } from '../../../shared/items.ts'
import type { LibraryMember, MemberDevice } from '../../../shared/schemas/sharing.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { Badge } from '../../foundation/controls/Badge.tsx'
import { Button } from '../../foundation/controls/Button.tsx'
import { OptionSelect } from '../../foundation/controls/OptionSelect.tsx'
import { Hint } from '../../foundation/controls/Tooltip.tsx'
import { useQuestion } from '../../foundation/controls/useQuestion.tsx'
import { nameInText } from '../../foundation/nameInText.ts'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useLibraryDialogs } from '../../foundation/state/useLibraryDialogs.tsx'
import { PROVIDER_NAMES, providerOf } from '../folders/folderLabels.ts'
import { membersNamed } from '../requests/suggestedMember.ts'
import { RemoveComputerDialog } from './RemoveComputerDialog.tsx'
import { Section } from './Section.tsx'
import { TakeApprovingDialog } from './TakeApprovingDialog.tsx'
import type { ManagedLibrary } from './useManagedLibrary.ts'

const ROLES: readonly { value: LibraryRole; label: string }[] = [
  { value: 'owner', label: 'Owner' },
  { value: 'editor', label: 'Editor' },
  { value: 'reader', label: 'Reader' },
]

interface Computer {
  member: LibraryMember
  device: MemberDevice
}

/** Who is in a library, on which computers; what the primary owner can do about them. */
export function MembersSection({ managed }: { managed: ManagedLibrary }) {
  const { library, entry, syncing, isTeam, isPrimary, elsewhere, members, act, signAct } = managed
  const [removing, setRemoving] = useState<Computer | null>(null)
  const [isTaking, setTaking] = useState(false)
  const { refresh } = useLibraries()
  const active = members.filter(({ removed }) => !removed)
  if (!syncing || active.length === 0) return null

  const owners = active.filter(({ role }) => role === 'owner')
  const { name } = library
  return (
    <Section
      title={isTeam ? 'Members' : 'Your computers'}
      guides={isTeam ? ['remove-someone', 'primary-owner'] : ['second-pc']}
    >
      {elsewhere && (
        <div className="text-text-2">
          <p>
            {isTeam
              ? `Approve computers, remove them and change roles from ${elsewhere}, the computer that approves changes to who is in ${name}.`
              : `Add and remove your computers from ${elsewhere}, your approving computer.`}
          </p>
          <p>
            Is that computer lost or broken?{' '}
            <button
              type="button"
              onClick={() => setTaking(true)}
              className="cursor-pointer rounded-chip text-left font-medium text-accent hover:underline"
            >
              Make this computer the approving computer with your recovery kit
            </button>
          </p>
        </div>
      )}
      <ul className="divide-y rounded-card border">
        {active.map((member) => (
          <MemberEntry
            key={member.memberId}
            member={member}
            managed={managed}
            // Elsewhere it is only said where to do it.
            onRemove={(computer) => (elsewhere ? signAct(async () => {}) : setRemoving(computer))}
          />
        ))}
      </ul>
      {isTeam && isPrimary && owners.length <= 1 && (
        <p className="text-caption text-text-3">
          To hand the primary owner role to someone, make them an owner first.
        </p>
      )}
      {removing && (
        <RemoveComputerDialog
          library={library}
          {...removing}
          isCopied={
            entry.sync?.issues.some(
              ({ code, key }) => code === 'fork' && key === removing.device.deviceId,
            ) ?? false
          }
          onClose={() => setRemoving(null)}
          onRemoved={() => {
            setRemoving(null)
            void act(async () => {})
          }}
        />
      )}
      {isTaking && (
        <TakeApprovingDialog
          library={library}
          approvingPc={entry.sync?.approvingPc ?? null}
          thisPc={entry.sync?.pc ?? null}
          onClose={() => setTaking(false)}
          onDone={() => {
            setTaking(false)
            // What was read before still sends the person to the other computer.
            const readAgain = () => refresh().catch(() => {})
            void act(readAgain, 'This computer is now the approving computer.')
          }}
        />
      )}
    </Section>
  )
}

interface MemberEntryProps {
  member: LibraryMember
  managed: ManagedLibrary
  onRemove: (computer: Computer) => void
}

function MemberEntry({ member, managed, onRemove }: MemberEntryProps) {
  const { library, isTeam, isPrimary, isApproving, isBusy, signAct } = managed
  const { open } = useLibraryDialogs()
  const { ask, questionDialog } = useQuestion()
  const { memberId, name, role, primary, keysRetired } = member
  const devices = member.devices.filter(({ revoked }) => !revoked)
  const isMe = devices.some(({ thisDevice }) => thisDevice)
  const canChange = isTeam && isPrimary && !primary

  async function makeApproving({ deviceId, pc }: MemberDevice) {
    const isSure = await ask({
      title: `Make ${pc} the approving computer?`,
      text: `From then on you approve computers, remove them and change roles there, and this computer shows where to do it. ${pc} must still have ${isTeam ? library.name : 'your personal library'}: otherwise nobody can approve computers any more.`,
      confirmLabel: 'Make it the approving computer',
      harmful: false,
    })
    if (!isSure) return
    await signAct(
      () => apiClient.libraries.handApproving(library.id, deviceId),
      `${pc} is now the approving computer.`,
    )
  }
  async function makePrimary() {
    const isSure = await ask({
      title: `Hand the primary owner role to ${nameInText(name)}?`,
      text: `From now on ${name} approves computers and manages members and settings. It happens straight away, and ${name} can hand it back. ${name} must still have ${library.name}: otherwise nobody can approve computers any more.`,
      confirmLabel: 'Make primary owner',
      harmful: false,
    })
    if (!isSure) return
    await signAct(
      () => apiClient.libraries.transferPrimary(library.id, memberId),
      `${name} is now the primary owner.`,
    )
  }
  async function remove() {
    const provider = PROVIDER_NAMES[providerOf(library.location ?? '')]
    const active = managed.members.filter(({ removed }) => !removed)
    const isNameLeft = membersNamed(active, name).length > 1
    const isSure = await ask({
      title: `Remove ${nameInText(name)} from ${nameInText(library.name)}?`,
      text: `Their computers stop getting new changes straight away. ${
        isNameLeft
          ? `Another ${name} stays in ${library.name}. If that’s the same person and they have left, remove them there, too. End the folder’s sharing with whoever has left, and with nobody else.`
          : `Afterwards, also remove ${name} from the folder’s sharing in ${provider}.`
      } What they already have stays on their computers.`,
      confirmLabel: `Remove ${name}`,
    })
    if (!isSure) return
    await signAct(
      () => apiClient.libraries.removeMember(library.id, memberId),
      isNameLeft
        ? `${name} was removed. Another ${name} is still in ${library.name}.`
        : `${name} was removed. Notifications reminds you to remove them from the folder’s sharing too.`,
    )
  }

  return (
    <li className="flex flex-col gap-1.5 px-3 py-2.5">
      {isTeam && (
        <div className="flex min-h-8 items-center gap-2">
          <span className="font-medium">{name}</span>
          {primary && <Badge variant="secondary">Primary owner</Badge>}
          {canChange ? (
            <OptionSelect
              aria-label={`${name}’s role`}
              className="ml-auto h-8 w-28"
              value={role}
              options={ROLES}
              onChange={(next) =>
                signAct(() => apiClient.libraries.setMemberRole(library.id, memberId, next))
              }
            />
          ) : (
            <span className="ml-auto text-text-3">
              {ROLES.find(({ value }) => value === role)?.label}
            </span>
          )}
        </div>
      )}
      {devices.map((device) => (
        <div key={device.deviceId} className="flex flex-wrap items-center gap-x-2">
          <ComputerLine device={device} />
          {isPrimary && !device.thisDevice && (
            <Button
              variant="ghost"
              size="row"
              disabled={isBusy}
              onClick={() => onRemove({ member, device })}
              className="-mr-2 ml-auto"
            >
              Remove this computer
            </Button>
          )}
          {isApproving && primary && !device.approving && (
            <Button
              variant="ghost"
              size="row"
              disabled={isBusy}
              onClick={() => makeApproving(device)}
              className="ml-3.5 basis-full justify-start"
            >
              Make {device.pc} the approving computer
            </Button>
          )}
        </div>
      ))}
      {keysRetired &&
        (isMe ? (
          <p className="text-ember">
            A computer you removed still holds your keys.{' '}
            <button
              type="button"
              onClick={() => open({ kind: 'kit', mode: 'replace' })}
              className="cursor-pointer rounded-chip font-medium underline"
            >
              Replace your keys
            </button>
          </p>
        ) : (
          <p className="text-text-2">
            A removed computer still holds {name}’s keys. Waiting for {name} to replace them from
            another computer, or for a reset if they have none.
          </p>
        ))}
      {canChange && (
        <div className="mt-1 ml-6 flex flex-wrap gap-2">
          {role === 'owner' && (
            <Button variant="outline" size="row" disabled={isBusy} onClick={makePrimary}>
              Make primary owner
            </Button>
          )}
          <Button variant="outline" size="row" disabled={isBusy} onClick={remove}>
            Remove {name}
          </Button>
        </div>
      )}
      {questionDialog}
    </li>
  )
}

function ComputerLine({ device }: { device: MemberDevice }) {
  const { pc, approvalCode, certified, thisDevice, approving, olderApp } = device
  return (
    <>
      <Laptop aria-hidden className="text-text-3" />
      <span title={approvalCode}>{pc}</span>
      {certified && (
        <Hint text="Proven to be theirs">
          <span role="img" aria-label="Proven to be theirs" className="inline-flex text-text-3">
            <Check aria-hidden className="size-3.5" />
          </span>
        </Hint>
      )}
      {thisDevice && <span className="text-small text-text-3">This computer</span>}
      {approving && (
        <Hint text="Changes to who is in this library are made on this computer">
          <Badge variant="secondary">Approving computer</Badge>
        </Hint>
      )}
      {olderApp && (
        <Hint text="Until it updates, some newer things, such as a Skill’s files, show there only partly. Nothing is lost.">
          <Badge variant="outline">Older Brindlewick</Badge>
        </Hint>
      )}
    </>
  )
}
