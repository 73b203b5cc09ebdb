import type { ListedPrompt } from '../../../shared/items.ts'
import type { PromptSetStepInfo, ResolvedPrompt } from '../../../shared/schemas/prompts.ts'
import type { PromptKindLabelId } from '../../../shared/text/categories.ts'
import { type PromptSetStepStatus, previewPromptSet } from '../../../shared/text/promptSets.ts'
import type { ResolvedText } from '../../../shared/text/variables.ts'
import { kindIdOf } from '../../library/entries/promptKinds.ts'
import type { CanvasEntry } from '../composition/build.ts'

/** The prompt of a step as it is now. */
export interface StepView {
  /** Null: nobody knows it, or not yet. */
  name: string | null
  kind: PromptKindLabelId | null
  /** Null: it can be used, or nothing is known of it yet. */
  status: PromptSetStepStatus | null
  /** Null: it hasn't been read yet, and needn't be when the prompt is gone. */
  result: ResolvedPrompt | null
  /** Its text, empty until it is read. */
  content: string
  /** The last read failed. */
  failed: boolean
}

export interface StepSources {
  /** The prompts of the lists, archived ones too. */
  listed: ReadonlyMap<string, ListedPrompt>
  /** What the library said of the steps that the lists don't have; null until it has. */
  others: ReadonlyMap<string, PromptSetStepInfo> | null
  /** That of the set. */
  libraryId: string
}

type StepState = Pick<StepView, 'name' | 'kind' | 'status'>

export function stepState(promptId: string, sources: StepSources): StepState {
  const { listed, others, libraryId } = sources
  const prompt = listed.get(promptId)
  if (prompt) {
    const isUsable = prompt.libraryId === libraryId && prompt.format !== 'set' && !prompt.unreadable
    const archived = prompt.archivedAt === null ? null : 'archived'
    return {
      name: prompt.name,
      kind: kindIdOf(prompt),
      status: isUsable ? archived : 'unavailable',
    }
  }
  if (!others) return { name: null, kind: null, status: null }
  const { name = null, kind = null, status = null } = others.get(promptId) ?? {}
  return { name, kind, status: others.has(promptId) ? status : 'removed' }
}

/** Nothing can be read of it, only a note stands in its place. */
export function isMissing({ status }: StepState): boolean {
  return status === 'removed' || status === 'unavailable'
}

/** Whether a step has a text; as long as nothing is known of it, it has none. */
export function hasText(step: StepState): boolean {
  return step.name !== null && !isMissing(step)
}

/** The whole set as it is copied; a step that isn't read yet has no text in it. */
export function composeSet(
  entries: readonly CanvasEntry[],
  steps: ReadonlyMap<string, StepView>,
): ResolvedText {
  const shown = entries.flatMap((entry) => {
    const step = entry.kind === 'step' && steps.get(entry.promptId)
    if (!step) return []
    const { includeStep, includeName } = entry
    return { ...step, includeStep, includeName }
  })
  return { ...previewPromptSet(shown), missing: [] }
}
