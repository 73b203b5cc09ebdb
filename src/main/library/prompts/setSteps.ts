/** The steps of a prompt set: how they are written, and which prompts may be one. */

import type { DatabaseSync } from 'node:sqlite'
import { AppError } from '../../../shared/errors.ts'
import type { PromptSetStep, SaveMode, UsedByPrompt } from '../../../shared/items.ts'
import { isSkillType } from '../../../shared/text/categories.ts'
import { PROMPT_SET_MAX_STEPS } from '../../../shared/text/promptSets.ts'
import { IN_JSON_IDS } from '../../storage/conditions.ts'
import { isLibraryVisible, LibraryRuleError } from '../../storage/libraries.ts'
import {
  normalizePromptSetStep,
  parsePromptIds,
  parsePromptSteps,
} from '../../storage/storedLists.ts'

export class PromptSetError extends AppError {
  constructor(message: string) {
    super(400, message)
  }
}

function promptSetStepsFromIds(promptIds: readonly string[]): PromptSetStep[] {
  return promptIds.map((promptId) => ({ promptId }))
}

export function promptStepsJson(steps: readonly PromptSetStep[]): string {
  return JSON.stringify(steps.map(normalizePromptSetStep))
}

/** The steps that a create or change brings; null when it says nothing about them. */
export function stepsOfInput(input: {
  promptSteps?: readonly PromptSetStep[]
  promptIds?: readonly string[]
}): PromptSetStep[] | null {
  if (input.promptSteps) return input.promptSteps.map(normalizePromptSetStep)
  return input.promptIds ? promptSetStepsFromIds(input.promptIds) : null
}

/** The steps of a set in another order or number; those that it had keep their headings. */
export function rearrangedSteps(
  promptIds: readonly string[],
  { stepsJson }: { stepsJson: string | null },
): PromptSetStep[] {
  const before = new Map(parsePromptSteps(stepsJson)?.map((step) => [step.promptId, step]))
  return promptIds.map((promptId) => before.get(promptId) ?? { promptId })
}

export type PromptStepRow = {
  id: string
  name: string
  description: string
  workspace_id: string
  format: string
  save_mode: SaveMode
  static_text: string | null
  block_ids: string | null
  prompt_type: string
  archived_at: string | null
  deleted_at: string | null
}

/** The prompts that steps name, deleted ones too, by id. */
export function promptStepRows(
  db: DatabaseSync,
  promptIds: readonly string[],
): Map<string, PromptStepRow> {
  const rows = db
    .prepare(`
      SELECT id, name, description, workspace_id, format, save_mode, static_text, block_ids,
        prompt_type, archived_at, deleted_at
      FROM prompts WHERE id ${IN_JSON_IDS}`)
    .all(JSON.stringify(promptIds)) as PromptStepRow[]
  return new Map(rows.map((row) => [row.id, row]))
}

/**
 * Refuses a save that adds a prompt which can't be a step. Steps that the set had before are
 * not asked again: it can be saved while one of them is archived or gone.
 */
export function assertPromptSetSteps(
  db: DatabaseSync,
  libraryId: string,
  promptIds: readonly string[],
  previousIds: readonly string[] = [],
) {
  if (promptIds.length > PROMPT_SET_MAX_STEPS) {
    throw new PromptSetError(`A prompt set holds up to ${PROMPT_SET_MAX_STEPS} steps.`)
  }
  const added = promptIds.filter((id) => !previousIds.includes(id))
  if (added.length === 0) return
  const rows = promptStepRows(db, added)
  for (const id of added) {
    const prompt = rows.get(id)
    // A library that is closed to the caller doesn't exist for it: no name from there may reach it.
    const isSeen = prompt !== undefined && isLibraryVisible(prompt.workspace_id, db)
    const problem = stepProblem(id, isSeen ? prompt : undefined, libraryId)
    if (problem) throw new PromptSetError(problem)
  }
}

function stepProblem(
  id: string,
  prompt: PromptStepRow | undefined,
  libraryId: string,
): string | null {
  if (!prompt || prompt.deleted_at !== null) {
    return `There's no prompt with the id "${id}" to add to the set.`
  }
  const name = `"${prompt.name}"`
  if (prompt.format === 'set') return `${name} is a prompt set. A set can't hold another set.`
  if (prompt.format === 'markdown') {
    return `${name} is a document. A prompt set holds prompts only.`
  }
  if (isSkillType(prompt.prompt_type)) {
    return `${name} is a Skill. A prompt set holds prompts only.`
  }
  if (prompt.workspace_id !== libraryId) {
    return `${name} is in another library. A prompt set can only use prompts from its own library.`
  }
  if (prompt.archived_at !== null) {
    return `${name} is archived. Restore it first, then add it to the set.`
  }
  return null
}

/** The sets that have the prompt as a step, by name; deleted sets don't count. */
export function setsUsingPrompt(db: DatabaseSync, promptId: string): UsedByPrompt[] {
  const sets = db
    .prepare(`
      SELECT id, name, workspace_id AS libraryId, prompt_ids AS steps FROM prompts
      WHERE format = 'set' AND deleted_at IS NULL AND instr(prompt_ids, ?) > 0 ORDER BY name`)
    .all(promptId) as (UsedByPrompt & { steps: string })[]
  return sets
    .filter(({ steps }) => parsePromptIds(steps)?.includes(promptId))
    .map(({ id, name, libraryId }) => ({ id, name, libraryId }))
}

export type MovedPromptRow = {
  id: string
  name: string
  workspace_id: string
  format: string
  prompt_ids: string | null
}

/**
 * A set and its steps live in one library: refuses to move a prompt away from the others.
 * `together`: the prompts that move along.
 */
export function assertPromptSetLinksStay(
  db: DatabaseSync,
  prompt: MovedPromptRow,
  together: ReadonlySet<string>,
) {
  const steps = stepsInLibrary(db, prompt)
    .filter((step) => !together.has(step.id))
    .map((step) => step.name)
    .sort()
  if (steps.length > 0) {
    const [uses, them] = steps.length > 1 ? ['uses prompts', 'them'] : ['uses a prompt', 'it']
    throw linkError(
      `"${prompt.name}" ${uses} in its library: ${quotedNames(steps)}. A prompt set can only use prompts from its own library. Take ${them} out of the set first.`,
    )
  }
  const sets = setsUsingPrompt(db, prompt.id)
    .filter((set) => set.libraryId === prompt.workspace_id && !together.has(set.id))
    .map((set) => set.name)
  if (sets.length > 0) {
    const [ofSets, those] =
      sets.length > 1 ? ['prompt sets', 'those sets'] : ['a prompt set', 'that set']
    throw linkError(
      `"${prompt.name}" is a step of ${ofSets}: ${quotedNames(sets)}. A prompt set can only use prompts from its own library. Take it out of ${those} first.`,
    )
  }
}

function stepsInLibrary(db: DatabaseSync, set: MovedPromptRow): PromptStepRow[] {
  if (set.format !== 'set') return []
  return [...promptStepRows(db, parsePromptIds(set.prompt_ids) ?? []).values()].filter(
    (step) => step.deleted_at === null && step.workspace_id === set.workspace_id,
  )
}

function linkError(message: string): LibraryRuleError {
  return new LibraryRuleError(409, message, 'PROMPT_SET_LINK')
}

/** The names as the refusals of a move list them. */
export function quotedNames(names: readonly string[]): string {
  return names.map((name) => `"${name}"`).join(', ')
}
