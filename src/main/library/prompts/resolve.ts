/** The finished text of a prompt, with what the person should know about it or fill in first. */

import { AppError } from '../../../shared/errors.ts'
import { PERSONAL_LIBRARY_ID, type Prompt } from '../../../shared/items.ts'
import { resolveMarkdown } from '../../../shared/markdown/resolveMarkdown.ts'
import type { PromptSetStepInfo, ResolvedPrompt } from '../../../shared/schemas/prompts.ts'
import { createSkillFiller } from '../../../shared/skills/fillSkill.ts'
import { buildSkillMd } from '../../../shared/skills/writeSkill.ts'
import { charLimitStatus, composeRenderedText } from '../../../shared/text/blocks.ts'
import { stripComments } from '../../../shared/text/comments.ts'
import { joinPromptSetSections, mergeRuntimeVariables } from '../../../shared/text/promptSets.ts'
import {
  buildVariableMap,
  extractVariableNames,
  type RuntimeAnswers,
  runtimeValuesProblem,
  type VariableMap,
} from '../../../shared/text/variables.ts'
import { mergeNames, skillVariableNames } from '../../../shared/text/variableUsage.ts'
import { getDb } from '../../storage/database.ts'
import { readBlockFormat } from '../../storage/settings.ts'
import { assertReadable } from '../unreadable.ts'
import { getVariablesNamed } from '../variables/variables.ts'
import {
  composeDynamicBlocks,
  promptSetSections,
  promptSetSteps,
  skillBuildInput,
} from './composition.ts'
import { getPrompt } from './prompts.ts'
import { listFiles, resolveFileSummaries, skillFileChecks } from './skillFileStore.ts'
import { textOfKind } from './textOfKind.ts'

/**
 * Carries the problem as its message with status 400, so a refused answer is told apart from a
 * prompt that doesn't exist, which gives null.
 */
class RuntimeValueNotAllowedError extends AppError {
  constructor(problem: string) {
    super(400, problem)
  }
}

/** Null when the library has no such prompt. `preview` asks for the text as markdown, too; `asStep`: as a set has it. */
export function resolvePromptText(
  id: string,
  libraryId = PERSONAL_LIBRARY_ID,
  answers: RuntimeAnswers = {},
  { preview = false, asStep = false }: { preview?: boolean; asStep?: boolean } = {},
): ResolvedPrompt | null {
  const prompt = getPrompt(id, libraryId)
  if (!prompt) return null
  assertReadable(prompt)
  const resolve = asStep ? resolveStep : resolveBody
  // The preview is taken out of the body, so that it returns to the result only when asked for.
  const { preview: markdown, ...body } = resolve(prompt, { libraryId, answers })
  // The answers can be checked only now, since resolving shows which variables the text asks for.
  // If one isn't allowed, the text already made is thrown away.
  const problem = runtimeValuesProblem(body.runtime, answers.values)
  if (problem !== null) throw new RuntimeValueNotAllowedError(problem)

  const { maxCharCount, format } = prompt
  // A Skill resolved as itself brings `skill` and so has no limit here. With `asStep` it brings
  // none, and its format alone decides.
  const hasLimit = format === 'standard' && !body.skill
  const charLimit = hasLimit ? charLimitStatus(body.text, maxCharCount) : null
  return {
    ...body,
    ...(preview && markdown && { preview: markdown }),
    maxCharCount,
    format,
    ...(charLimit && { charLimit }),
  }
}

/** Null when the library has no such prompt, or it is no prompt set. */
export function getPromptSetSteps(
  id: string,
  libraryId = PERSONAL_LIBRARY_ID,
): PromptSetStepInfo[] | null {
  const prompt = getPrompt(id, libraryId)
  return prompt?.format === 'set' ? promptSetSteps(prompt, libraryId) : null
}

/**
 * Passed on unchanged to every step of a set, so that all of them see the same library and the
 * same answers.
 */
type Resolving = {
  libraryId: string
  answers: RuntimeAnswers
}

/**
 * What the resolvers give; `resolvePromptText` adds the rest, so limits concern the whole text and
 * not the single steps of a set.
 */
type ResolvedBody = Omit<ResolvedPrompt, 'maxCharCount' | 'format' | 'charLimit'>

/**
 * A spread copies only the references to these arrays, so all documents share them and nobody may
 * change them in place.
 */
const NOTHING_FOUND = {
  unresolved: [],
  runtime: [],
  missing: [],
  archived: [],
  removed: [],
  unavailable: [],
}

function resolveBody(prompt: Prompt, resolving: Resolving): ResolvedBody {
  // The order of the tests matters: the format decides first, then the kind, and `saveMode` last,
  // so a dynamic Skill becomes a SKILL.md and not just its blocks.
  const { format, staticText = '' } = prompt
  if (format === 'markdown') return { text: staticText, ...NOTHING_FOUND }
  if (format === 'set') return resolvePromptSet(prompt, resolving)
  if (prompt.kind === 'skill') return resolveSkill(prompt, resolving)
  if (prompt.saveMode === 'dynamic') return resolveDynamic(prompt, resolving)
  // Comments go before the variables are looked for, so a variable that is named only in a comment
  // is never asked for.
  const text = stripComments(staticText)
  return resolveMarkdown(text, variablesIn(text, resolving.libraryId), resolving.answers)
}

/**
 * Reads from the library by the names that occur in the text, so the text must already be
 * complete, with its blocks in it.
 */
export function variablesIn(text: string, libraryId: string): VariableMap {
  return buildVariableMap(getVariablesNamed(extractVariableNames(text), libraryId))
}

function resolveDynamic(prompt: Prompt, { libraryId, answers }: Resolving): ResolvedBody {
  const { blocks, archived, removed, unavailable } = composeDynamicBlocks(prompt, libraryId)
  // The blocks are joined before any variable is filled, so one used in several blocks is a single
  // question. The marks between blocks show in the preview but not in the finished text.
  const composed = composeRenderedText(blocks, { ...readBlockFormat(), blockBreakMarks: true })
  const resolved = resolveMarkdown(composed, variablesIn(composed, libraryId), answers)
  return { ...resolved, archived, removed, unavailable }
}

/** One answer fills every step that uses its variable, and each variable is asked for once. */
function resolvePromptSet(set: Prompt, resolving: Resolving): ResolvedBody {
  const { libraryId } = resolving
  const steps = promptSetSteps(set, libraryId)
  // Filled by the callback below while the sections are made, so nothing may be merged from it
  // before `promptSetSections` has returned.
  const bodies: ResolvedBody[] = []
  const sections = promptSetSections(steps, (promptId) => {
    const prompt = getPrompt(promptId, libraryId)
    if (!prompt) return null
    const body = resolveStep(prompt, resolving)
    bodies.push(body)
    return body
  })
  // Two steps that ask for `tone` and `TONE` give one entry here, and one answer serves both.
  const runtime = mergeRuntimeVariables(...bodies.map((body) => body.runtime))
  // A step with static text brings no lists of blocks, hence the empty lists in their place. A
  // block archived and used in two steps is named once for the set.
  return {
    ...joinPromptSetSections(sections, runtime.length > 0),
    unresolved: mergeNames(...bodies.map((body) => body.unresolved)),
    runtime,
    missing: mergeNames(...bodies.map((body) => body.missing)),
    archived: [...new Set(bodies.flatMap((body) => body.archived ?? []))],
    removed: firstOfEach(bodies.flatMap((body) => body.removed ?? [])),
    unavailable: firstOfEach(bodies.flatMap((body) => body.unavailable ?? [])),
    steps,
  }
}

/** A set says in its own words what its steps do: a Skill gives its instructions alone. */
function resolveStep(prompt: Prompt, resolving: Resolving): ResolvedBody {
  if (prompt.kind !== 'skill') return resolveBody(prompt, resolving)
  // Goes straight to the blocks, past `resolveSkill`, so neither the front matter nor the checks
  // of a SKILL.md get into the set.
  if (prompt.saveMode === 'dynamic') return resolveDynamic(prompt, resolving)
  // The stored text of a Skill has another form than that of a prompt, so it is turned into a
  // prompt's before it is filled like one.
  const text = stripComments(textOfKind(prompt.staticText ?? '', false, prompt.id))
  return resolveMarkdown(text, variablesIn(text, resolving.libraryId), resolving.answers)
}

function resolveSkill(prompt: Prompt, { libraryId, answers }: Resolving): ResolvedBody {
  // Null for a static Skill, which therefore reports no lists of blocks at all.
  const composed = prompt.saveMode === 'dynamic' ? composeDynamicBlocks(prompt, libraryId) : null
  const input = skillBuildInput(prompt, composed)
  const fields = skillVariableNames(prompt.description, prompt.skill ?? null)
  // The Skill is built twice. This first build fills nothing and serves only to find the names in
  // the whole text; the fields are searched separately and added to them.
  const names = [...fields, ...extractVariableNames(buildSkillMd(input).text)]
  const variables = buildVariableMap(getVariablesNamed(names, libraryId))
  const { fill, runtime, missing } = createSkillFiller(variables, answers)
  // The second build fills the variables as it writes, so its problems, warnings and counts are
  // those of the finished text.
  const build = buildSkillMd({ ...input, fill })
  const files = listFiles(getDb(), prompt.id)
  // What is wrong with the files is found apart from the text and joined to the findings of the
  // build below.
  const checks = skillFileChecks(files)
  return {
    text: build.text,
    unresolved: build.unresolved,
    runtime,
    missing,
    ...(composed && {
      archived: composed.archived,
      removed: composed.removed,
      unavailable: composed.unavailable,
    }),
    skill: {
      folderName: build.folderName,
      problems: [...build.problems, ...checks.problems],
      warnings: [...build.warnings, ...checks.warnings],
      characters: build.characters,
      lines: build.lines,
      files: resolveFileSummaries(files, build.text),
    },
  }
}

/**
 * Keeps the first item of each id, in the order of first appearance: a, b, a gives a, b. Later
 * items are dropped even if their other fields differ.
 */
function firstOfEach<Item extends { id: string }>(items: readonly Item[]): Item[] {
  const first = new Map<string, Item>()
  for (const item of items) if (!first.has(item.id)) first.set(item.id, item)
  return [...first.values()]
}
