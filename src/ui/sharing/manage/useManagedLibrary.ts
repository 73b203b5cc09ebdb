import { useEffect, useEffectEvent, useState } from 'react'
import type { LibraryOverviewEntry } from '../../../shared/schemas/libraries.ts'
import type { LibraryMember } from '../../../shared/schemas/sharing.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { rowMessage } from '../../foundation/settings/RowStatus.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useAnswer } from '../../foundation/useAnswer.ts'
import { useRequest } from '../../foundation/useRequest.ts'
import { standingIn } from '../standing.ts'

/** Runs an action and says what came of it. */
type Act = <Answer>(
  action: () => Promise<Answer>,
  done?: string | ((answer: Answer) => string),
) => Promise<unknown>

export type ManagedLibrary = ReturnType<typeof useManagedLibrary>

/** What the sections of the dialog share: where one stands in the library, its people, and acting. */
export function useManagedLibrary(entry: LibraryOverviewEntry) {
  const { library, changes } = entry
  const { refresh } = useLibraries()
  const standing = standingIn(entry)
  const { syncing, elsewhere } = standing
  const isTeam = library.kind === 'team'
  const request = useRequest()
  const [done, setDone] = useState('')

  const { answer, problem, reload } = useAnswer(
    async () => (syncing ? apiClient.libraries.members(library.id) : []),
    [library.id, syncing],
    'Could not load members.',
  )
  // The last list stays on screen until a new one is there, which may fail.
  const [members, setMembers] = useState<LibraryMember[]>([])
  if (answer && answer !== members) setMembers(answer)
  const readAgain = useEffectEvent(reload)
  // biome-ignore lint/correctness/useExhaustiveDependencies: something in the library has changed
  useEffect(() => readAgain(), [changes])

  const act: Act = (action, done = '') => {
    setDone('')
    return request.run(async () => {
      const answer = await action()
      setDone(typeof done === 'string' ? done : done(answer))
      reload()
      refresh().catch(() => {})
    })
  }

  return {
    entry,
    library,
    ...standing,
    isTeam,
    members,
    isBusy: request.running,
    message: rowMessage(done, request.problem) ?? rowMessage('', problem),
    act,
    /** For what only the approving computer can sign: elsewhere it says where to do it. */
    signAct: (async (action, done) => {
      if (!elsewhere) return act(action, done)
      const text = isTeam
        ? `Do this from ${elsewhere}, the computer that approves changes to who is in ${library.name}.`
        : `Do this from ${elsewhere}, your approving computer.`
      request.setProblem(text)
    }) satisfies Act as Act,
  }
}
