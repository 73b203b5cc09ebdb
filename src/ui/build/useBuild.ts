import { useMemo, useState } from 'react'
import type { Prompt } from '../../shared/items.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import type { Place } from '../foundation/state/appFilters.ts'
import { useReturnedText } from '../foundation/state/droppedText.ts'
import type { ScreenRequests } from '../foundation/state/screens.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useAnswer } from '../foundation/useAnswer.ts'
import { useLastShown } from '../foundation/useLastShown.ts'
import type { HeldExpectedOutput } from '../items/expectedOutputs/displayEntries.ts'
import { useHeldExpectedOutputs } from '../items/expectedOutputs/useHeldExpectedOutputs.ts'
import { useNewPlace } from '../items/form/useNewPlace.ts'
import { useReadAfresh } from '../items/form/useReadAfresh.ts'
import { useBlocksById } from '../items/prompts/useBlocksById.ts'
import { withSavedFiles } from '../items/skills/draft.ts'
import { useSavedFiles } from '../items/skills/useSavedFiles.ts'
import { type Build, buildOf, isBegun, isSet, newBuild } from './composition/build.ts'
import { goneBlockIds, referencedIds, withEdits } from './composition/canvasBlocks.ts'
import { compositionChanged, hasNews } from './composition/compositionChanged.ts'

export type BuildRequest = ScreenRequests['canvas'] | null

export type BuildData = ReturnType<typeof useBuild>

/** Names what the screen held (`droppedText.ts`). */
export const BUILD_KEY = 'build'

export interface HeldBuild {
  build: Build
  outputs: readonly HeldExpectedOutput[]
  place: Place
}

/** What the Build screen holds, with all that is read for it. */
export function useBuild(request: BuildRequest) {
  const { prompts, config, loading, reloadPrompts, reloadBlocks } = useAppData()
  const returned = useReturnedText<HeldBuild>(BUILD_KEY)
  const [build, change] = useState(() => returned?.build ?? openBuild(request))
  const held = useHeldExpectedOutputs('prompt', returned?.outputs)
  const { activePrompt, buildKind, composition, embeddedEdits, skill } = build
  const { entries } = composition.state
  useReadAfresh(activePrompt && (() => Promise.all([reloadPrompts(), reloadBlocks()])))

  /** As the lists have it, which others may have changed. */
  const livePrompt = (activePrompt && prompts.find(({ id }) => id === activePrompt.id)) ?? null
  const hasChanged = compositionChanged(build, config.promptTypes)
  const newPlace = useNewPlace(
    hasChanged || isBegun(build) || held.entries.length > 0,
    returned?.place,
  )
  const { libraryId } = livePrompt ?? activePrompt ?? newPlace.place

  // Its own blocks change with it. Once it is deleted, they stay as they were last: to be copied.
  const { shown: lastChange } = useLastShown(livePrompt)
  const found = useBlocksById(
    useMemo(() => referencedIds(entries), [entries]),
    lastChange,
  )
  const gone = goneBlockIds(entries, found.lookup)
  const removedNames = useRemovedNames(activePrompt, gone)
  const lookup = useMemo(
    () => withEdits(found.lookup, embeddedEdits),
    [found.lookup, embeddedEdits],
  )
  const blocks = useMemo(
    () => ({ lookup, removedNames: removedNames ?? NO_NAMES }),
    [lookup, removedNames],
  )

  const stored = buildKind === 'skill' ? (livePrompt ?? activePrompt) : null
  const savedFiles = useSavedFiles(stored, skill.filesSaved !== null, (files) =>
    change((build) => ({ ...build, skill: withSavedFiles(build.skill, files) })),
  )

  return {
    build,
    /** Always the same function: `change(addStep(promptId))`. */
    change,
    isSet: isSet(build),
    hasChanged,
    hasNews: hasNews(build, livePrompt, config.promptTypes),
    /** The results that were added before the item is there. */
    held,
    livePrompt,
    /** Whose variables and prompts it may use. */
    libraryId,
    newPlace,
    blocks,
    gone,
    /** Nothing would fall out of the prompt if it were saved now. */
    areBlocksKnown: !loading && found.ready && removedNames !== null,
    haveBlocksFailed: found.failed,
    readBlocksAhead: found.readAhead,
    savedFiles,
  }
}

function openBuild(request: BuildRequest): Build {
  if (!request) return newBuild()
  if ('prompt' in request) return buildOf(request.prompt)
  return newBuild('code' in request ? request : { kind: request.create })
}

/** As `CanvasBlocks` has them, for a stored prompt; null until they are known. */
function useRemovedNames(prompt: Prompt | null, gone: readonly string[]) {
  const stored = new Set(prompt?.blockRefs?.map(({ blockId }) => blockId))
  const lost = gone.filter((id) => stored.has(id))
  const lostKey = lost.join('\n')
  const { answer, loading } = useAnswer(async () => {
    const resolved = prompt && lost.length > 0 ? await apiClient.prompts.resolve(prompt.id) : null
    const names = new Map(resolved?.removed?.map(({ id, name }) => [id, name ?? '']))
    return new Map(lost.map((id) => [id, names.get(id) ?? null]))
  }, [prompt?.id, lostKey])
  return loading && lost.length > 0 ? null : (answer ?? NO_NAMES)
}

const NO_NAMES: ReadonlyMap<string, string | null> = new Map()
