/** Which accepted AI rewrites a save names, so that the versions that it makes tell of them. */
import { aiRunFitsSave } from '../../../shared/ai/runs.ts'
import type { NewBlockRun } from '../../foundation/api/aiRuns.ts'
import type { Build, CanvasEntry } from '../composition/build.ts'

/** The latest rewrite of a block of this prompt alone that is still on the canvas. */
export function aiRunForSave(build: Build): string | undefined {
  const { activePrompt, acceptedAiRuns, composition, newBlockDrafts, embeddedEdits } = build
  const { entries } = composition.state
  const latest = [...acceptedAiRuns].findLast(([key, run]) => {
    if (!aiRunFitsSave(run, 'prompt', activePrompt?.id ?? null)) return false
    return entries.some((entry) =>
      entry.kind === 'reference'
        ? entry.blockId === key && embeddedEdits.has(key)
        : entry.instanceId === key && newBlockDrafts.get(key)?.saveToLibrary === false,
    )
  })
  return latest?.[1].runId
}

/** The rewrites of new library blocks, by their places in the saved code. */
export function newLibraryBlockRuns(build: Build, saved: readonly CanvasEntry[]): NewBlockRun[] {
  return saved.flatMap(({ kind, instanceId }, index) => {
    const run = build.acceptedLibraryBlockRuns.get(instanceId)
    const isNewLibraryBlock =
      kind === 'new' && build.newBlockDrafts.get(instanceId)?.saveToLibrary === true
    return run && isNewLibraryBlock && aiRunFitsSave(run, 'block', null)
      ? { index, runId: run.runId }
      : []
  })
}
