import { apiClient } from '../../foundation/api/apiClient.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { useQuestion } from '../../foundation/controls/useQuestion.tsx'
import { GuideLink } from '../../foundation/guides/GuideLink.tsx'
import { nameInText } from '../../foundation/nameInText.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { BACK_IF_LET_IN, whatOwnPromptsKeep, whatStaysHere } from './askAboutLeaving.ts'
import { Section, SectionAction } from './Section.tsx'
import type { ManagedLibrary } from './useManagedLibrary.ts'

const AFTER_STOPPING =
  'Your other computers and your recovery kit keep working. To sync again later, join again from this computer.'
const AFTER_STOPPING_ALONE =
  'Do this if another computer of yours syncs through a folder of its own: then you can join that one.'
const FIRST_WITHOUT_TEAMS = 'Before that, you’d have to take your team libraries off it.'

/** Takes this computer out of a person's own ones. */
export function StopSyncing({ managed }: { managed: ManagedLibrary }) {
  const { library, isTeam, syncing, isApproving, members, isBusy, act } = managed
  const { ask, questionDialog } = useQuestion()
  const { entries } = useLibraries()
  const hasOthers = members.some(({ devices }) =>
    devices.some(({ revoked, thisDevice }) => !revoked && !thisDevice),
  )
  if (isTeam || !syncing || (isApproving && members.length === 0)) return null
  const isAlone = isApproving && !hasOthers
  const hasTeams = entries.some(({ library, sync }) => library.kind === 'team' && sync?.member)
  const afterStopping = isAlone
    ? AFTER_STOPPING_ALONE
    : sentences(AFTER_STOPPING, hasTeams && FIRST_WITHOUT_TEAMS)

  async function stop() {
    const isSure = await ask({
      title: 'Stop syncing your personal library on this computer?',
      text: `This computer keeps its copy but stops sending and receiving changes. ${afterStopping}`,
      confirmLabel: 'Stop syncing on this computer',
    })
    if (!isSure) return
    await act(
      () => apiClient.libraries.stopSyncing(library.id),
      'This computer stopped syncing your personal library. Everything in it stays here.',
    )
  }
  return (
    <Section
      title="Stop syncing on this computer"
      guide={
        <GuideLink slug="second-pc" anchor="take-one-computer-off-your-personal-library">
          What happens when I stop?
        </GuideLink>
      }
    >
      {isApproving && !isAlone ? (
        <p className="text-text-2">
          This is your approving computer: it approves changes to your computers. To stop syncing
          here, first make another of your computers the approving computer under Your computers.
        </p>
      ) : (
        <SectionAction
          text={`This computer keeps its copy of your personal library and stops sending and receiving changes. ${afterStopping}`}
        >
          <Button variant="outline" size="sm" disabled={isBusy} onClick={stop}>
            Stop syncing on this computer
          </Button>
        </SectionAction>
      )}
      {questionDialog}
    </Section>
  )
}

interface LeavingProps {
  managed: ManagedLibrary
  onDone: () => void
}

/** A team library leaves this computer; the only copy of one is deleted. */
export function TakeOff({ managed, onDone }: LeavingProps) {
  const { library, entry, syncing, isApproving, isBusy, act } = managed
  const { name } = library
  const { ask, questionDialog } = useQuestion()
  const { reloadAll } = useAppData()
  const mustHandOn = syncing && isApproving && canHandOn(managed)

  async function takeOff() {
    let stays: string | null = null
    await act(async () => {
      // The others get what was changed here, if the folder takes it.
      if (syncing) await apiClient.libraries.sync(library.id).catch(() => {})
      stays = await whatStaysHere(library.id)
    })
    if (stays === null) return
    const isSure = await ask(
      syncing
        ? {
            title: `Take ${nameInText(name)} off this computer?`,
            text: sentences(
              isApproving &&
                `After that, nobody can let people into ${name} or remove them until you come back with your recovery kit.`,
              entry.sync?.member === false && BACK_IF_LET_IN,
              stays,
            ),
            confirmLabel: 'Take off this computer',
          }
        : {
            title: `Delete ${nameInText(name)}?`,
            text: sentences('It is only on this computer. This can’t be undone.', stays),
            confirmLabel: `Delete ${name}`,
          },
    )
    if (!isSure) return
    await act(async () => {
      await apiClient.libraries.remove(library.id)
      reloadAll().catch(() => {})
      onDone()
    })
  }
  return (
    <Section title="Take it off this computer">
      {mustHandOn ? (
        <p className="text-text-2">
          Only this computer can let people into {name} and remove them. To take {name} off here,
          first make another of your computers the approving computer under Members, or another
          owner the primary owner. Choose one that still has {name}.
        </p>
      ) : (
        <SectionAction
          text={
            syncing
              ? `Removes ${name} and everything in it from this computer only. Everyone else keeps it.`
              : `Deletes ${name}. It is only on this computer.`
          }
        >
          <Button
            variant="outline"
            size="sm"
            disabled={isBusy}
            onClick={takeOff}
            className={syncing ? undefined : 'text-danger'}
          >
            {syncing ? 'Take off this computer' : `Delete ${name}`}
          </Button>
        </SectionAction>
      )}
      {questionDialog}
    </Section>
  )
}

/** While these last, nobody can be given the role. */
const HOLDS_UP_MEMBER_LIST = ['offline', 'read-only', 'folder-full', 'folder-mismatch', 'clone']

/** Whether somebody could take the approving computer's place now. */
function canHandOn({ entry, members }: ManagedLibrary): boolean {
  if (entry.sync?.issues.some(({ code }) => HOLDS_UP_MEMBER_LIST.includes(code))) return false
  return members.some(
    ({ removed, role, devices }) =>
      !removed &&
      role === 'owner' &&
      devices.some(({ revoked, thisDevice }) => !revoked && !thisDevice),
  )
}

export function DeleteForEveryone({ managed, onDone }: LeavingProps) {
  const { library, isBusy, act } = managed
  const { name } = library
  const { ask, questionDialog } = useQuestion()
  const { reloadAll } = useAppData()

  async function deleteIt() {
    let kept: string | null = null
    await act(async () => {
      kept = await whatOwnPromptsKeep(library.id)
    })
    if (kept === null) return
    const isSure = await ask({
      title: `Delete ${name} for everyone?`,
      text: sentences(
        'Every member loses it, on every computer. Copies made outside Brindlewick can’t be recalled. This can’t be undone.',
        kept,
      ),
      confirmLabel: 'Delete for everyone',
    })
    if (!isSure) return
    await act(async () => {
      await apiClient.libraries.deleteForEveryone(library.id)
      reloadAll().catch(() => {})
      onDone()
    })
  }
  return (
    <Section title="Delete for everyone">
      <SectionAction
        text={`Deletes ${name} for every member. Each computer takes it off the next time it syncs, and the library folder is cleared. Copies made outside Brindlewick can’t be recalled.`}
      >
        <Button
          variant="outline"
          size="sm"
          disabled={isBusy}
          onClick={deleteIt}
          className="text-danger"
        >
          Delete for everyone
        </Button>
      </SectionAction>
      {questionDialog}
    </Section>
  )
}

function sentences(...parts: (string | false)[]): string {
  return parts.filter(Boolean).join(' ')
}
