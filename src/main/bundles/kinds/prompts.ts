/*
 * Turns prompt rows into bundle entries and back again. On export, `entry` builds one entry per
 * row and leaves out what the import can derive again, such as a standard format or a default
 * category. On import, `checkPrompt` throws at the first member it can't accept, and
 * `insertPrompt` then casts and stringifies without testing again, so it relies on that check
 * having passed. Ids go through the target's `ids`, which maps those of the bundle to those stored
 * here. Blocks and steps that can't be found are copied, kept or dropped, depending on the kind of
 * library.
 */
import { isPlainObject } from '../../../shared/isPlainObject.ts'
import type {
  BlockRef,
  EmbeddedBlockSnapshot,
  PromptFormat,
  SkillFields,
} from '../../../shared/items.ts'
import { isSafeId } from '../../../shared/schemas/ids.ts'
import { SkillFieldsSchema } from '../../../shared/schemas/skills.ts'
import { deriveCategory } from '../../../shared/text/categories.ts'
import { addBlock } from '../../library/blocks/blockRows.ts'
import { newEmbeddedBlock } from '../../library/blocks/embeddedBlocks.ts'
import { isUsableBlock } from '../../library/prompts/crossLibrary.ts'
import { promptStepsJson } from '../../library/prompts/setSteps.ts'
import { encryptNullable } from '../../storage/encryption.ts'
import {
  normalizeMaxCharCount,
  type PromptRow,
  rowFormat,
  skillJson,
} from '../../storage/records.ts'
import { insertRow } from '../../storage/rows.ts'
import { parseBlockRefs, parsePromptSteps, parseTags } from '../../storage/storedLists.ts'
import { BundleImportError, type BundleSource, type Entry } from '../bundle.ts'
import {
  assertId,
  assertIdOrNone,
  assertMembers,
  blockRefsOf,
  checkBlockRefs,
  checkSnapshots,
  checkSteps,
  isStepList,
  ratingOf,
  stepsOf,
  tagsJson,
  textOrNone,
  timeOf,
  timeOrNone,
} from './fields.ts'
import {
  type BundleKind,
  type ExportTarget,
  type ImportTarget,
  readOptional,
  readStoredJson,
} from './kind.ts'

export const prompts: BundleKind = {
  list: 'prompts',
  thing: 'prompt',
  table: 'prompts',
  ids: `SELECT rowid AS number FROM prompts
    WHERE workspace_id = :library AND deleted_at IS NULL ORDER BY created_at, rowid`,
  // Spreading `false` adds nothing, so the conditional members are absent rather than empty. A set
  // carries its steps and no static text; a standard prompt has no `format` at all, and
  // `insertPrompt` reads that absence as standard.
  entry(stored, target) {
    const row = stored as PromptRow
    const format = rowFormat(row)
    const blockRefs = blockRefsMember(row.block_ids, target)
    // Asks only for the blocks that this prompt refers to, after references without a sound id are
    // gone. No references means an empty list, and then no `blockTexts` member.
    const blockTexts = target.textsElsewhere((blockRefs ?? []).map(({ blockId }) => blockId))
    return {
      id: row.id,
      name: row.name,
      description: row.description,
      promptType: row.prompt_type,
      ...categoryMember(row.category, format, row.prompt_type),
      tags: parseTags(row.tags),
      saveMode: row.save_mode,
      ...(format === 'markdown' && { format }),
      ...(format === 'set' && { format, ...stepMembers(row.prompt_ids) }),
      staticText: format === 'set' ? undefined : readOptional(row.static_text, target),
      blockRefs,
      ...(blockTexts.length > 0 && { blockTexts }),
      skill: readStoredJson(row.skill, isSkill, target),
      folderId: row.folder_id,
      archivedAt: row.archived_at,
      maxCharCount: row.max_char_count,
      rating: row.rating,
      favorite: row.favorite !== 0,
      createdAt: row.created_at,
      updatedAt: row.updated_at,
    }
  },
  check: (_bundle, source) => (prompt) => checkPrompt(prompt, source),
  texts: ['staticText'],
  insert(target) {
    for (const prompt of target.bundle.prompts) insertPrompt(prompt, target)
  },
}

/**
 * Gives `false` when the stored category is null or equals the derived one. `insertPrompt` derives
 * it again from format and type, so only a category that differs has to travel.
 */
export function categoryMember(stored: string | null, format: PromptFormat, promptType: string) {
  return stored !== null && stored !== deriveCategory(format, promptType) && { category: stored }
}

/** The choices only when one is off; steps without a sound id would spoil the whole file. */
export function stepMembers(stored: string | null) {
  // Filtering comes first, so both lists below hold the same steps in the same order. With steps a
  // and b, where only b has `includeName`, `promptIds` is a, b and `promptSteps` holds both steps;
  // without that choice there is only `promptIds`.
  const steps = (parsePromptSteps(stored) ?? []).filter((step) => isSafeId(step.promptId))
  const hasChoices = steps.some((step) => 'includeStep' in step || 'includeName' in step)
  return {
    promptIds: steps.map((step) => step.promptId),
    ...(hasChoices && { promptSteps: steps }),
  }
}

/** References that are no ids would spoil the whole file too. */
export function blockRefsMember(
  stored: string | null,
  { damaged }: ExportTarget,
): BlockRef[] | undefined {
  // Null and an empty list stay apart: null leaves the member out, and the import then stores null
  // again. A list that can't be parsed is reported through `damaged` and exported as empty.
  if (stored === null) return undefined
  const refs = parseBlockRefs(stored)
  if (!refs) damaged()
  return (refs ?? []).filter((ref) => isSafeId(ref.blockId))
}

function checkPrompt(prompt: Entry, source: BundleSource) {
  const { id, format, category, skill } = prompt
  // Only builds the error; each caller has to throw it.
  const fail = (problem: string) => new BundleImportError(`Bundle prompt ${id} ${problem}`)
  assertId(id, 'prompt id', source)
  assertIdOrNone(prompt.folderId, 'prompt folderId', source)
  checkBlockRefs(prompt, 'prompt block reference', source)
  if (prompt.blockTexts !== undefined) {
    checkSnapshots(prompt.blockTexts, `Bundle prompt ${id}`, source)
  }
  if (category !== undefined && typeof category !== 'string') {
    throw fail("has a category that isn't text.")
  }
  // A missing format passes and later counts as standard, but null becomes the text "null" here
  // and is refused.
  if (format !== undefined && !['markdown', 'standard', 'set'].includes(String(format))) {
    throw fail('has an unknown format.')
  }
  const stepIds = prompt.promptIds
  if (stepIds !== undefined) {
    // The list as a whole is tested before its ids, so the loop below can rely on something it can
    // walk through. Steps on anything but a set are refused, even an empty list.
    if (format !== 'set' || !isStepList(stepIds, source))
      throw fail("has prompt set steps that can't be read.")
    for (const stepId of stepIds) assertId(stepId, 'prompt set step', source)
  }
  checkSteps(prompt, `Bundle prompt ${id}`, format === 'set', source)
  // A Markdown document has to say "static" outright: a missing `saveMode` fails here too.
  if (format === 'markdown' && prompt.saveMode !== 'static') {
    throw fail('is a Markdown document but is not static text.')
  }
  if (skill !== undefined && skill !== null) {
    if (!areSkillFields(skill, source)) throw fail("has Skill fields that can't be read.")
    if (format === 'markdown') throw fail('is a Markdown document but has Skill fields.')
  }
  const times = ['createdAt', 'updatedAt']
  assertMembers(prompt, 'prompt', { texts: ['name', 'promptType'], times })
  if (prompt.saveMode !== 'static' && prompt.saveMode !== 'dynamic') {
    throw fail('has a "saveMode" that can\'t be read.')
  }
  // Null and a missing text both pass as empty, while a number such as 0 is refused, because `??`
  // replaces only null and undefined.
  if (typeof (prompt.staticText ?? '') !== 'string') {
    throw fail('has a "staticText" that can\'t be read.')
  }
}

/** In a backup, fields that have outgrown their limits since pass. */
export function areSkillFields(value: unknown, source: BundleSource): value is SkillFields {
  if (SkillFieldsSchema.safeParse(value).success) return true
  return source === 'backup' && isSkill(value)
}

/**
 * The loose test: only `name` is proven to be text, although the type promises all the fields. It
 * serves stored rows on export and backups on import.
 */
export function isSkill(value: unknown): value is SkillFields {
  return isPlainObject(value) && typeof value.name === 'string'
}

function insertPrompt(prompt: Entry, target: ImportTarget) {
  const { db, library, ids, summary } = target
  const format =
    prompt.format === 'markdown' || prompt.format === 'set' ? prompt.format : 'standard'
  const promptType = String(prompt.promptType)
  // A set takes no text and no block references, even if its entry has them. As `keptRefsJson`
  // isn't called for it, its `blockTexts` create no blocks either. Skill fields are stored for
  // standard prompts only.
  const isSet = format === 'set'
  // The row's values are worked out before `insertRow` runs, so the prompt's own blocks are added
  // ahead of the prompt itself.
  insertRow(db, 'prompts', {
    id: ids.store('prompts', prompt.id),
    workspace_id: library.id,
    name: String(prompt.name),
    description: textOrNone(prompt.description) ?? '',
    prompt_type: promptType,
    category: textOrNone(prompt.category) ?? deriveCategory(format, promptType),
    tags: tagsJson(prompt.tags),
    save_mode: String(prompt.saveMode),
    format,
    static_text: isSet ? null : textOrNone(prompt.staticText),
    block_ids: isSet ? '[]' : keptRefsJson(prompt, target),
    prompt_ids: isSet ? keptStepsJson(prompt, target) : null,
    skill:
      format === 'standard' ? encryptNullable(skillJson(prompt.skill as SkillFields | null)) : null,
    folder_id: ids.find('folders', prompt.folderId),
    archived_at: timeOrNone(prompt.archivedAt),
    max_char_count: normalizeMaxCharCount(prompt.maxCharCount as number | null),
    rating: ratingOf(prompt.rating),
    favorite: Number(prompt.favorite === true),
    created_at: timeOf(prompt.createdAt),
    updated_at: timeOf(prompt.updatedAt),
  })
  summary.prompts++
}

/**
 * Blocks that are neither in the bundle nor here become the prompt's own, as far as it has their
 * texts. A team library has no use for any others.
 */
function keptRefsJson(prompt: Entry, target: ImportTarget): string | null {
  const { library, ids, summary } = target
  const refs = blockRefsOf(prompt)
  if (!refs) return null
  // Has to run before the references are mapped, since the map it returns takes precedence over
  // blocks found through `ids`.
  const own = addOwnBlocks(prompt, target)
  const known = refs.map((ref) => ({
    ...ref,
    blockId: own.get(ref.blockId) ?? ids.find('blocks', ref.blockId),
  }))
  // Say a prompt refers to A, B and C, where A got an own copy, B came with the bundle and C is
  // unknown to `ids`. A team library stores the new ids of A and B and counts one dropped
  // reference. Another library stores those two and C under its old id.
  const missing = known.filter(({ blockId }) => blockId === null)
  if (library.kind === 'team') {
    summary.blockRefsDropped += missing.length
    return JSON.stringify(known.filter(({ blockId }) => blockId !== null))
  }
  // `known` has one entry for each of `refs`, in the same order, so the same index gives the
  // original id. Filtering `known` before this would pair references with the wrong blocks.
  // Keeping the old id also preserves references to blocks that are usable here without being in
  // the bundle.
  return JSON.stringify(
    known.map((ref, at) => ({ ...ref, blockId: ref.blockId ?? refs[at]!.blockId })),
  )
}

/** From the ids of the blocks to those of the new ones. */
function addOwnBlocks(prompt: Entry, target: ImportTarget) {
  const { db, library, ids, summary } = target
  const own = new Map<string, string>()
  const now = timeOf(prompt.createdAt)
  const owner = {
    id: ids.of('prompts', prompt.id),
    libraryId: library.id,
    folderId: ids.find('folders', prompt.folderId),
  }
  for (const { id, ...words } of textsToKeep(prompt, target)) {
    // A text listed twice gives one block and counts once; the first one wins.
    if (own.has(id)) continue
    const ownId = ids.ofOwnCopy(owner.id, id)
    // `id` comes after the spread so that it replaces any id from `newEmbeddedBlock`. The
    // references are rewritten to this id, so the two must agree.
    addBlock(db, { ...newEmbeddedBlock(owner, words, now), id: ownId })
    own.set(id, ownId)
    summary.blocks++
  }
  return own
}

/** Of the blocks that a prompt or a version of it names, those that are neither in the bundle nor here. */
export function textsToKeep(
  entry: Entry,
  { db, library, ids }: ImportTarget,
): EmbeddedBlockSnapshot[] {
  const texts = (entry.blockTexts ?? []) as EmbeddedBlockSnapshot[]
  // The bundle is asked first, and the database only for blocks it doesn't bring. A block found
  // either way needs no copy.
  return texts
    .filter(({ id }) => !ids.find('blocks', id) && !isUsableBlock(db, id, library.id))
    .map(({ id, name, type, content, tags }) => {
      // Names each member so that extra ones in the bundle go no further, and passes the tags
      // through `tagsJson` to get them in the form that is stored.
      return { id, name, type, content, tags: JSON.parse(tagsJson(tags)) }
    })
}

function keptStepsJson(prompt: Entry, { library, ids }: ImportTarget): string {
  // A team library keeps a step only if `ids` finds its prompt. Other libraries keep every step,
  // and `ids.of` supplies an id even for prompts that `find` doesn't know.
  const steps = stepsOf(prompt).filter(
    ({ promptId }) => library.kind !== 'team' || ids.find('prompts', promptId),
  )
  return promptStepsJson(
    steps.map((step) => ({ ...step, promptId: ids.of('prompts', step.promptId) })),
  )
}
