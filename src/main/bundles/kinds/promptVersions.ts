/*
 * Carries the saved versions of prompts between the database and a bundle. Going out, a row's
 * stored JSON is read back and checked for its form before it becomes part of the entry. Coming
 * in, `checkVersion` refuses what can't be stored, and `insertVersion` then rewrites the ids
 * inside steps, files and blocks to those used here. Prompts and blocks must have their ids in the
 * shared map by then, as the rewriting depends on it.
 */
import { isPlainObject } from '../../../shared/isPlainObject.ts'
import type { PromptVersion, SkillFields } from '../../../shared/items.ts'
import { isSkillType } from '../../../shared/text/categories.ts'
import { embeddedBlocksAt } from '../../library/blocks/embeddedBlocks.ts'
import { promptStepsJson } from '../../library/prompts/setSteps.ts'
import { encryptString } from '../../storage/encryption.ts'
import { skillJson } from '../../storage/records.ts'
import { insertRow } from '../../storage/rows.ts'
import { parseTags } from '../../storage/storedLists.ts'
import {
  isBlockSnapshot,
  isFileSnapshot,
  type PromptVersionRow,
  rowToAiMarker,
  versionSkill,
} from '../../storage/versionRecords.ts'
import { BundleImportError, type BundleSource, type Entry } from '../bundle.ts'
import {
  assertId,
  assertIdOrNone,
  assertMembers,
  blockRefsOf,
  checkBlockRefs,
  checkMarker,
  checkSnapshots,
  checkSteps,
  stepsOf,
  tagsJson,
  textOrNone,
  timeOf,
} from './fields.ts'
import { type BundleKind, type ImportTarget, readOptional, readStoredJson } from './kind.ts'
import { markerColumns } from './markers.ts'
import {
  areSkillFields,
  blockRefsMember,
  categoryMember,
  isSkill,
  stepMembers,
  textsToKeep,
} from './prompts.ts'

/**
 * These decide whether stored JSON has the expected form. An empty list passes, and one wrong
 * element makes the whole list count as damaged.
 */
const isFileList = (value: unknown) => Array.isArray(value) && value.every(isFileSnapshot)
const isBlockList = (value: unknown) => Array.isArray(value) && value.every(isBlockSnapshot)

const MAX_FILES = 1000
const MAX_PATH = 1000

export const promptVersions: BundleKind = {
  list: 'promptVersions',
  thing: 'prompt version',
  table: 'prompt_versions',
  ids: `SELECT versions.rowid AS number FROM prompts
    JOIN prompt_versions AS versions ON versions.prompt_id = prompts.id
    WHERE prompts.workspace_id = :library AND prompts.deleted_at IS NULL
    ORDER BY versions.created_at, versions.rowid`,
  entry(stored, target) {
    const row = stored as PromptVersionRow
    const files = readStoredJson(row.files, isFileList, target)
    const blockRefs = blockRefsMember(row.block_ids, target)
    // Blocks from a library that doesn't come along would be bare ids elsewhere, so their words
    // travel in `blockTexts`.
    const blockTexts = target.textsElsewhere((blockRefs ?? []).map(({ blockId }) => blockId))
    return {
      id: row.id,
      promptId: row.prompt_id,
      name: row.name,
      promptType: row.prompt_type,
      ...categoryMember(row.category, 'standard', row.prompt_type),
      saveMode: row.save_mode,
      staticText: readOptional(row.static_text, target),
      blockRefs,
      ...(blockTexts.length > 0 && { blockTexts }),
      ...(row.prompt_ids !== null && stepMembers(row.prompt_ids)),
      tags: parseTags(row.tags),
      skill: readStoredJson(row.skill, isSkillSnapshot, target),
      // An empty list says that a Skill had none; without one, nothing is known of files.
      ...(files && (files.length > 0 || isSkillType(row.prompt_type)) && { files }),
      embeddedBlocks: readStoredJson(row.embedded_blocks, isBlockList, target) ?? null,
      aiAssist: rowToAiMarker(row),
      createdAt: row.created_at,
    }
  },
  check: (_bundle, source) => (version) => checkVersion(version, source),
  texts: ['staticText'],
  // A version whose prompt isn't in the map is left out and not counted.
  insert(target) {
    for (const version of target.bundle.promptVersions) {
      const promptId = target.ids.find('prompts', version.promptId)
      if (promptId) insertVersion(version, promptId, target)
    }
  },
}

/**
 * Runs before anything is stored and may change the entry: in a backup, unusable block references
 * are dropped and an unknown marker is cleared. The insert below relies on both, and on the types
 * established here.
 */
function checkVersion(version: Entry, source: BundleSource) {
  const owner = `Bundle prompt version ${version.id}`
  const { promptIds, skill, files, embeddedBlocks } = version
  assertId(version.id, 'prompt version id', source)
  assertId(version.promptId, 'prompt version promptId', source)
  checkBlockRefs(version, 'prompt version block reference', source)
  if (promptIds !== undefined) {
    if (!Array.isArray(promptIds)) {
      throw new BundleImportError(`${owner} has prompt set steps that can't be read.`)
    }
    for (const id of promptIds) assertId(id, 'prompt set step', source)
  }
  // Steps are allowed whatever the prompt's type, hence the `true`.
  checkSteps(version, owner, true, source)
  checkMarker(version, source)
  if (skill !== undefined && skill !== null && !isVersionSkill(skill, source)) {
    throw new BundleImportError(`${owner} has Skill fields that can't be read.`)
  }
  if (embeddedBlocks !== undefined && embeddedBlocks !== null) {
    checkSnapshots(embeddedBlocks, owner, source)
  }
  if (version.blockTexts !== undefined) checkSnapshots(version.blockTexts, owner, source)
  if (files !== undefined && files !== null) checkFiles(files, owner, source)
  assertMembers(version, 'prompt version', { texts: ['name', 'promptType', 'saveMode'] })
  // Checked apart from the other texts because it may be missing or null, which `assertMembers`
  // would refuse.
  if (typeof (version.staticText ?? '') !== 'string') {
    throw new BundleImportError(`${owner} has a "staticText" that can't be read.`)
  }
}

/**
 * Used for stored rows and, through `isVersionSkill`, for imported entries.
 */
function isSkillSnapshot(value: unknown): value is NonNullable<PromptVersion['skill']> {
  return isPlainObject(value) && typeof value.description === 'string' && isSkill(value.fields)
}

/**
 * Exactly two keys are accepted, the description and the fields. `storedSkill` writes just these,
 * so a third would be lost in silence.
 */
function isVersionSkill(skill: unknown, source: BundleSource): boolean {
  return (
    isSkillSnapshot(skill) &&
    areSkillFields(skill.fields, source) &&
    Object.keys(skill).length === 2
  )
}

/**
 * The limits hold for backups too: 1000 files pass and 1001 are refused. A path may have 1000
 * characters.
 */
function checkFiles(files: unknown, owner: string, source: BundleSource) {
  if (!Array.isArray(files) || files.length > MAX_FILES) {
    throw new BundleImportError(`${owner} has a list of files that can't be read.`)
  }
  for (const file of files) {
    const unreadable = new BundleImportError(`${owner} has a file that can't be read.`)
    if (!isPlainObject(file)) throw unreadable
    assertId(file.id, 'prompt version file id', source)
    const isPath = typeof file.path === 'string' && file.path.length <= MAX_PATH
    if (!isPath || (file.kind !== 'text' && file.kind !== 'link')) throw unreadable
    assertIdOrNone(file.versionId, 'prompt version file version id', source)
    assertIdOrNone(file.linkedPromptId, 'prompt version file linked document id', source)
  }
}

function insertVersion(version: Entry, promptId: string, target: ImportTarget) {
  const { db, ids, summary } = target
  const { refs, embeddedBlocks } = blocksOfVersion(version, promptId, target)
  // Tells a set without steps from a version that is no set. `stepsOf` gives an empty list for
  // both, but the column has to be null for the second.
  const isSet = Array.isArray(version.promptIds) || Array.isArray(version.promptSteps)
  const steps = stepsOf(version)
  // `ids.of` keeps an id that the map doesn't know, so steps and files may go on naming something
  // that didn't come along. The owning prompt, in contrast, had to be found.
  insertRow(db, 'prompt_versions', {
    id: ids.store('promptVersions', version.id),
    prompt_id: promptId,
    name: String(version.name),
    prompt_type: String(version.promptType),
    category: textOrNone(version.category),
    save_mode: String(version.saveMode),
    static_text: textOrNone(version.staticText),
    block_ids: refs && JSON.stringify(refs),
    prompt_ids: isSet
      ? promptStepsJson(
          steps.map((step) => ({ ...step, promptId: ids.of('prompts', step.promptId) })),
        )
      : null,
    tags: tagsJson(version.tags),
    skill: storedSkill(version.skill),
    files: storedList(version.files, (file) => ({
      id: ids.of('skillFiles', file.id),
      path: file.path,
      kind: file.kind,
      ...(typeof file.versionId === 'string' && {
        versionId: ids.of('promptFileVersions', file.versionId),
      }),
      ...(typeof file.linkedPromptId === 'string' && {
        linkedPromptId: ids.of('prompts', file.linkedPromptId),
      }),
    })),
    embedded_blocks: storedList(embeddedBlocks, (block) => block),
    ...markerColumns(version, target),
    created_at: timeOf(version.createdAt),
  })
  summary.promptVersions++
}

/** The version's blocks as its prompt has them here, and the words of those that are the prompt's own. */
function blocksOfVersion(version: Entry, promptId: string, target: ImportTarget) {
  const { db, library, ids } = target
  // Null when the entry has no such list, which is kept apart from an empty one down to the last
  // lines.
  const embedded = Array.isArray(version.embeddedBlocks)
    ? (version.embeddedBlocks as Entry[])
    : null
  const copies = new Map(textsToKeep(version, target).map((block) => [block.id, block]))
  // Also one that the prompt has lost since. Another prompt with the same history needs its own.
  const ownIds = new Set(embedded?.map(({ id }) => id))
  // Gives the id under which a block is known here. One in the map takes its stored id. One whose
  // words came along, or an own block of a prompt stored under another id, gets an id made for
  // this prompt, the same for all its versions. What remains keeps its id, unless it is foreign to
  // a team library: then it is null.
  const storedId = (id: string): string | null => {
    const known = ids.find('blocks', id)
    if (known !== null) return known
    const isOwn = ownIds.has(id)
    const isCopied = copies.has(id) || (isOwn && promptId !== version.promptId)
    if (isCopied) return ids.ofOwnCopy(promptId, id)
    // As in the prompt itself: nobody in a team library could have it.
    return library.kind === 'team' && !isOwn ? null : id
  }
  const refs =
    blockRefsOf(version)?.flatMap((ref) => {
      // A reference without a block to point to is dropped, and the others keep their order and
      // switches.
      const blockId = storedId(ref.blockId)
      return blockId === null ? [] : [{ ...ref, blockId }]
    }) ?? null
  // Both callers pass blocks that are embedded or copied, and for these `storedId` doesn't give
  // null. Tags are parsed again because the whole list is turned into JSON later.
  const asStored = ({ id, name, type, content, tags }: Entry) => {
    return { id: storedId(String(id)), name, type, content, tags: JSON.parse(tagsJson(tags)) }
  }
  const embeddedBlocks = embedded?.map(asStored) ?? null
  // Without references or copied words there is nothing to merge, and a static version keeps its
  // embedded blocks as they came.
  if (!refs || copies.size === 0 || version.saveMode === 'static') return { refs, embeddedBlocks }
  // If the version brought no embedded blocks, they are worked out for the time at which it was
  // made, since adding the copies alone would leave the prompt's own blocks without words.
  const own = embeddedBlocks ?? embeddedBlocksAt(db, promptId, refs, timeOf(version.createdAt))
  // Copies come last, so their words win where an id occurs twice.
  const words = new Map([...own, ...[...copies.values()].map(asStored)].map((it) => [it.id, it]))
  // Follows the references: a block that none of them names is left out, and a reference without
  // known words adds nothing.
  return { refs, embeddedBlocks: refs.flatMap(({ blockId }) => words.get(blockId) ?? []) }
}

/**
 * Anything but an object, so also a missing Skill, is stored as null.
 */
function storedSkill(skill: unknown): string | null {
  if (!isPlainObject(skill)) return null
  return versionSkill(String(skill.description), skillJson(skill.fields as SkillFields))
}

/**
 * An empty list is stored as an encrypted "[]" and a missing one as null, so `entry` can tell them
 * apart when the version is written out again.
 */
function storedList(list: unknown, toStored: (entry: Entry) => Entry): string | null {
  return Array.isArray(list) ? encryptString(JSON.stringify(list.map(toStored))) : null
}
