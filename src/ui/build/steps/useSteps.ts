import { useMemo, useState } from 'react'
import { AppError } from '../../../shared/errors.ts'
import type { Prompt } from '../../../shared/items.ts'
import type { PromptSetStepInfo, ResolvedPrompt } from '../../../shared/schemas/prompts.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useReadUntilDone } from '../../foundation/useReadUntilDone.ts'
import type { CanvasEntry } from '../composition/build.ts'
import { hasText, isMissing, type StepView, stepState } from './stepView.ts'

export type Steps = ReturnType<typeof useSteps>

interface ReadText {
  /** The lists that it was made of. */
  madeOf: unknown
  /** When its prompt was changed last. */
  updatedAt: string | undefined
  result: ResolvedPrompt | null
  failed: boolean
}

/**
 * The prompts of a set's steps, by id. A prompt doesn't tell when its blocks or variables have
 * changed, so its text is read again whenever these lists change.
 */
export function useSteps(entries: readonly CanvasEntry[], set: Prompt | null, libraryId: string) {
  const { prompts, archivedPrompts, blocks, archivedBlocks, variables } = useAppData()
  const promptIds = useMemo(
    () => [...new Set(entries.flatMap((entry) => (entry.kind === 'step' ? entry.promptId : [])))],
    [entries],
  )
  const listed = useMemo(
    () => new Map([...prompts, ...archivedPrompts].map((prompt) => [prompt.id, prompt])),
    [prompts, archivedPrompts],
  )
  const others = useUnlistedSteps(
    set,
    promptIds.some((id) => !listed.has(id)),
  )
  const states = useMemo(
    () => new Map(promptIds.map((id) => [id, stepState(id, { listed, others, libraryId })])),
    [promptIds, listed, others, libraryId],
  )
  const withText = promptIds.filter((id) => hasText(states.get(id)!))

  const [texts, setTexts] = useState<ReadonlyMap<string, ReadText>>(new Map())
  const madeOf = useMemo(
    () => [blocks, archivedBlocks, variables],
    [blocks, archivedBlocks, variables],
  )
  const updatedAt = (id: string) => listed.get(id)?.updatedAt
  const stale = withText.filter((id) => {
    const text = texts.get(id)
    return text?.madeOf !== madeOf || text.updatedAt !== updatedAt(id) || text.failed
  })
  useReadUntilDone(
    stale.length > 0,
    async (stop) => {
      const results = await readTexts(stale)
      if (stop.aborted) return
      const read = new Map(texts)
      for (const [id, result] of results) {
        const last = texts.get(id)?.result ?? null // stays until there is a newer one
        const failed = result === null
        read.set(id, { madeOf, updatedAt: updatedAt(id), result: result ?? last, failed })
      }
      setTexts(read)
      if ([...results.values()].includes(null)) throw new Error('Some prompts could not be read')
    },
    [stale.join('\n'), madeOf],
  )

  const steps = useMemo(
    () =>
      new Map(
        [...states].map(([id, state]): [string, StepView] => {
          const text = hasText(state) ? texts.get(id) : undefined
          const { result = null, failed = false } = text ?? {}
          return [id, { ...state, result, content: result?.text ?? '', failed }]
        }),
      ),
    [states, texts],
  )
  return {
    steps,
    /** Every step that has a text shows it. */
    areRead: [...steps.values()].every((step) => step.result !== null || isMissing(step)),
  }
}

/** The steps with their texts as they are at this moment. */
export async function readStepsAgain(
  steps: ReadonlyMap<string, StepView>,
): Promise<ReadonlyMap<string, StepView>> {
  const results = await readTexts([...steps.keys()].filter((id) => hasText(steps.get(id)!)))
  if ([...results.values()].includes(null)) {
    throw new AppError(500, 'A prompt of this set couldn’t be read. Try again.')
  }
  return new Map([...steps].map(([id, step]) => [id, { ...step, result: results.get(id) ?? null }]))
}

type UnlistedSteps = ReadonlyMap<string, PromptSetStepInfo>
const NONE: UnlistedSteps = new Map()

/** What the library says of a saved set's steps that the lists don't have; null until it has. */
function useUnlistedSteps(set: Prompt | null, areThere: boolean): UnlistedSteps | null {
  const [steps, setSteps] = useState<UnlistedSteps | null>(null)
  useReadUntilDone(
    set !== null && areThere,
    async (stop) => {
      const answer = await apiClient.prompts.steps(set!.id)
      if (!stop.aborted) setSteps(new Map(answer.map((step) => [step.promptId, step])))
    },
    [set],
  )
  return set ? steps : NONE
}

async function readTexts(promptIds: readonly string[]) {
  const results = await Promise.all(promptIds.map((id) => apiClient.prompts.resolveStep(id)))
  return new Map(promptIds.map((id, index) => [id, results[index]]))
}
