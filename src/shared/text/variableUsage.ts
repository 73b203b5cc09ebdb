/**
 * Two reports over whole libraries: which blocks and prompts use each variable, and
 * which names in each text no variable answers.
 */

import type { PromptFormat, SaveMode, SkillFields, Variable } from '../items.ts'
import { type PromptKindId, promptKind } from './categories.ts'
import { stripComments } from './comments.ts'
import {
  addName,
  buildVariableMap,
  createVariableLookup,
  extractVariableNames,
  lookupByName,
  unresolvedNames,
  type VariableLookup,
} from './variables.ts'

type UsageItem = { id: string; name: string; libraryId: string; archived: boolean }

export type UsageBlock = UsageItem & {
  /** The prompt that embeds the block; null for a library block. */
  scopedToPromptId: string | null
  /** The names in its text, where the caller knows them already. */
  variableNames?: readonly string[]
  content?: string
}

export type UsagePrompt = UsageItem & {
  format: PromptFormat
  saveMode: SaveMode
  /** Of its block references, in order; empty for a static prompt and for a set. */
  blockIds: readonly string[]
  variableNames?: readonly string[]
  staticText?: string | null
  /** The names in its Skill fields; only a Skill has this list, even if it is empty. */
  skillVariableNames?: readonly string[]
}

export type VariableUsageInput = {
  blocks: readonly UsageBlock[]
  prompts: readonly UsagePrompt[]
  variables: readonly (Variable & { libraryId: string })[]
  /** Whether a prompt of the one library may compose a block of the other. */
  canUseBlock: (promptLibraryId: string, blockLibraryId: string) => boolean
}

type UsedThroughBlock = { id: string; name: string; embedded: boolean }

export type VariableUsage = UsageItem & {
  entityType: 'block' | 'prompt'
  /** Prompts only. */
  kind?: PromptKindId
  skill?: true
  /** The blocks through which a prompt uses the variable. */
  viaBlocks?: UsedThroughBlock[]
}

/** Unresolved names by item id; items without any are left out. */
export type UnresolvedVariables = {
  blocks: Record<string, string[]>
  prompts: Record<string, string[]>
}

/**
 * The whole report, or only the items that may have changed in it since a cursor: those without
 * unresolved names are in it too, with an empty list.
 */
export type UnresolvedNews = UnresolvedVariables & { cursor: string; full: boolean }

/** The uses of each variable, by variable id. */
export function computeVariableUsage(input: VariableUsageInput): Map<string, VariableUsage[]> {
  const answering = createAnswers(input.variables)
  const uses = new Map(input.variables.map(({ id }) => [id, [] as VariableUsage[]]))
  const blocks = new Map(input.blocks.map((block) => [block.id, block]))
  const blockNames = new Map(input.blocks.map((block) => [block.id, namesOfBlockText(block)]))

  for (const block of input.blocks) {
    if (block.scopedToPromptId !== null) continue
    const use: VariableUsage = { entityType: 'block', ...itemOf(block) }
    for (const id of answering(block.libraryId, blockNames.get(block.id) ?? [])) {
      uses.get(id)?.push(use)
    }
  }
  for (const prompt of input.prompts) {
    const { libraryId, skillVariableNames = [] } = prompt
    const use: VariableUsage = {
      entityType: 'prompt',
      ...itemOf(prompt),
      kind: promptKind(prompt.format, prompt.saveMode),
      ...(prompt.skillVariableNames && { skill: true }),
    }
    const own = isStatic(prompt) ? namesOfPromptText(prompt) : skillVariableNames
    const via = new Map<string, UsedThroughBlock[]>()
    for (const { id, name, scopedToPromptId } of usableBlocks(prompt, blocks, input.canUseBlock)) {
      const block = { id, name, embedded: scopedToPromptId !== null }
      for (const variable of answering(libraryId, blockNames.get(id) ?? [])) {
        const viaBlocks = via.get(variable)
        if (viaBlocks) viaBlocks.push(block)
        else via.set(variable, [block])
      }
    }
    for (const id of new Set([...via.keys(), ...answering(libraryId, own)])) {
      const viaBlocks = via.get(id)
      uses.get(id)?.push(viaBlocks ? { ...use, viaBlocks } : use)
    }
  }
  for (const list of uses.values()) list.sort(byName)
  return uses
}

/** The variables whose value holds this one: texts may need it through them alone. */
export function valuesHolding(
  { id }: Pick<Variable, 'id'>,
  variables: VariableUsageInput['variables'],
): VariableUsageInput['variables'] {
  const answering = createAnswers(variables)
  return variables.filter(
    (other) =>
      other.id !== id &&
      !other.runtime && // a default is taken as it is
      answering(other.libraryId, extractVariableNames(other.value)).has(id),
  )
}

export function computeUnresolvedVariables(input: VariableUsageInput): UnresolvedVariables {
  const unresolvedIn = createLibraryJudge(input.variables)
  const blocks = new Map(input.blocks.map((block) => [block.id, block]))
  const blockNames = new Map(input.blocks.map((block) => [block.id, namesOfBlockText(block)]))
  const dynamicNames = (prompt: UsagePrompt) => [
    ...usableBlocks(prompt, blocks, input.canUseBlock).map(({ id }) => blockNames.get(id) ?? []),
    prompt.skillVariableNames ?? [],
  ]
  const report: UnresolvedVariables = { blocks: Object.create(null), prompts: Object.create(null) }

  for (const { id, libraryId, scopedToPromptId } of input.blocks) {
    if (scopedToPromptId !== null) continue
    const unresolved = unresolvedIn(libraryId, blockNames.get(id) ?? [])
    if (unresolved.length > 0) report.blocks[id] = unresolved
  }
  for (const prompt of input.prompts) {
    if (prompt.format === 'markdown') continue
    const lists = isStatic(prompt) ? [namesOfPromptText(prompt)] : dynamicNames(prompt)
    // Blocks of another library too: the prompt is filled from the variables of its own.
    const unresolved = mergeNames(...lists.map((names) => unresolvedIn(prompt.libraryId, names)))
    if (unresolved.length > 0) report.prompts[prompt.id] = unresolved
  }
  return report
}

export function blockVariableNames(content: string): string[] {
  return extractVariableNames(stripComments(content))
}

export function promptVariableNames(
  staticText: string | null | undefined,
  format: PromptFormat,
): string[] {
  return extractVariableNames(textOf({ staticText, format }))
}

export function skillVariableNames(description: string, fields: SkillFields | null): string[] {
  const texts = [
    description,
    fields?.license,
    fields?.compatibility,
    ...Object.values(fields?.metadata ?? {}),
    fields?.allowedTools,
  ]
  return [...new Set(texts.flatMap((text) => extractVariableNames(text ?? '')))]
}

/** Each name once, compared as a reader does, as it was first spelled. */
export function mergeNames(...lists: readonly (readonly string[])[]): string[] {
  const merged = new Map<string, string>()
  for (const names of lists) for (const name of names) addName(merged, name)
  return [...merged.values()]
}

export function namesOfBlockText(block: Pick<UsageBlock, 'variableNames' | 'content'>): string[] {
  return block.variableNames ? [...block.variableNames] : blockVariableNames(block.content ?? '')
}

export function namesOfPromptText(
  prompt: Pick<UsagePrompt, 'variableNames' | 'staticText' | 'format' | 'skillVariableNames'>,
): string[] {
  const names = prompt.variableNames ?? promptVariableNames(prompt.staticText, prompt.format)
  return [...new Set([...names, ...(prompt.skillVariableNames ?? [])])]
}

/** A prompt's text as its names are read; a document is never processed. */
function textOf(prompt: Pick<UsagePrompt, 'staticText' | 'format'>): string {
  const text = prompt.staticText ?? ''
  return prompt.format === 'markdown' ? text : stripComments(text)
}

/** Blocks before prompts, then by name. */
function byName(
  a: Pick<VariableUsage, 'entityType' | 'name'>,
  b: Pick<VariableUsage, 'entityType' | 'name'>,
): number {
  if (a.entityType !== b.entityType) return a.entityType === 'block' ? -1 : 1
  return a.name.localeCompare(b.name)
}

/**
 * Tells which variables answer names in the texts of a library, by their ids: its own, or where it has
 * none of that name, those of the other libraries.
 */
function createAnswers(variables: VariableUsageInput['variables']) {
  const libraries = new Map(
    Array.from(
      Map.groupBy(variables, ({ libraryId }) => libraryId),
      ([id, own]) => [id, lookupByName(Map.groupBy(own, ({ name }) => name))],
    ),
  )
  const idsOf = (libraryId: string, name: string) => {
    const own = libraries.get(libraryId)?.(name)
    const found = own ?? [...libraries.values()].flatMap((lookup) => lookup(name) ?? [])
    return found.map(({ id }) => id)
  }
  const known = new Map<string, Map<string, readonly string[]>>()
  return (libraryId: string, names: readonly string[]): Set<string> => {
    const answers = known.get(libraryId) ?? new Map<string, readonly string[]>()
    known.set(libraryId, answers)
    const answer = (name: string) => {
      const ids = answers.get(name) ?? idsOf(libraryId, name)
      answers.set(name, ids)
      return ids
    }
    return new Set(names.flatMap(answer))
  }
}

function itemOf({ id, name, libraryId, archived }: UsageItem): UsageItem {
  return { id, name, libraryId, archived }
}

function isStatic(prompt: UsagePrompt): boolean {
  const kind = promptKind(prompt.format, prompt.saveMode)
  return kind === 'static' || kind === 'markdown'
}

/** The blocks that a dynamic prompt composes, each once, in its order. */
function usableBlocks(
  prompt: UsagePrompt,
  blocks: ReadonlyMap<string, UsageBlock>,
  canUseBlock: VariableUsageInput['canUseBlock'],
): UsageBlock[] {
  return [...new Set(prompt.blockIds)].flatMap((id) => {
    const block = blocks.get(id)
    return block && canUseBlock(prompt.libraryId, block.libraryId) ? block : []
  })
}

/** Judges lists of names by a library's variables, each list once for each library. */
function createLibraryJudge(variables: VariableUsageInput['variables']) {
  const variablesOf = Map.groupBy(variables, (variable) => variable.libraryId)
  const libraries = new Map<string, { lookup: VariableLookup; judged: Map<string, string[]> }>()

  return (libraryId: string, names: readonly string[]): string[] => {
    let library = libraries.get(libraryId)
    if (!library) {
      const variableMap = buildVariableMap(variablesOf.get(libraryId) ?? [])
      library = { lookup: createVariableLookup(variableMap), judged: new Map() }
      libraries.set(libraryId, library)
    }
    const key = names.join('}') // No name holds a brace.
    const unresolved = library.judged.get(key) ?? unresolvedNames(names, library.lookup)
    library.judged.set(key, unresolved)
    return unresolved
  }
}
