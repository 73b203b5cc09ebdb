// Folders, moves and libraries.

import { z } from 'zod'
import {
  FOLDER_NOT_EMPTY_MESSAGE,
  type FolderContents,
  FolderInputSchema,
  FolderPatchSchema,
} from '../../schemas/folders.ts'
import { pathSegment } from '../../schemas/ids.ts'
import { counted } from '../../text/counted.ts'
import { cannotBeShown, quoted } from '../cards/names.ts'
import { argumentsOf } from '../words/arguments.ts'
import {
  FULL_ACCESS,
  FULL_EXTERNAL_ACCESS,
  LIBRARY_ACCESS_NOTE,
  LIST_LIBRARY_NOTE,
} from './notes.ts'
import {
  answerOf,
  assertListed,
  type CardFacts,
  defineTool,
  entityTypeParam,
  idParam,
  inLibrary,
  itemPath,
  LibraryToolError,
  libraryIdParam,
  refusal,
  sending,
  type ToolCard,
  textResult,
} from './tool.ts'

const MOVE_MANY_MAX = 200
/** A library's hourly limit for AI apps: every further try would be refused too. */
const TOO_MANY_CHANGES = 429
const targetFolder = idParam.nullable()

const moveCard = (_input: unknown, { item, to }: CardFacts): ToolCard => ({
  action: `Move ${item} ${to}`,
  tells: ['folderId'],
})

export const organizingTools = [
  defineTool({
    name: 'list_folders',
    description: `List all folders (id, name, parentId), in every library you can see.${LIST_LIBRARY_NOTE}`,
    input: {},
    access: 'read',
    run: (_input, request) => answerOf(request('/folders')),
  }),
  defineTool({
    name: 'create_folder',
    description: `Create a folder, nested under a parent folder or at the top level when \`parentId\` is null. It goes into the personal library unless \`libraryId\` names another; a parent folder must be in that same library. ${LIBRARY_ACCESS_NOTE} ${FULL_ACCESS}`,
    input: { ...FolderInputSchema.shape, libraryId: libraryIdParam },
    access: 'write',
    run: ({ libraryId, ...folder }, request) =>
      answerOf(request(inLibrary('/folders', libraryId), sending('POST', folder))),
  }),
  defineTool({
    name: 'rename_folder',
    description: `Rename a folder and/or move it under a different parent folder. ${FULL_EXTERNAL_ACCESS}`,
    input: { id: idParam, ...FolderPatchSchema.shape },
    access: 'write',
    card({ name, parentId }, { item, to, stored }) {
      if (name !== undefined && name !== stored?.name) {
        return { action: `Rename ${item} to ${quoted(name)}`, tells: ['name'] }
      }
      if (parentId === undefined) return { action: `Change ${item}` }
      return { action: `Move ${item} ${to}`, tells: ['parentId'] }
    },
    run: ({ id, ...patch }, request) =>
      answerOf(request(`/folders/${pathSegment(id)}`, sending('PATCH', patch))),
  }),
  defineTool({
    name: 'delete_folder',
    description: `Delete a folder by id. By default this fails if the folder has contents (subfolders, blocks, or prompts); pass recursive: true to permanently delete everything inside it too. ${FULL_ACCESS}`,
    input: { id: idParam, recursive: z.boolean().default(false) },
    access: 'write',
    async card({ id, recursive }, { item, place, list, usersOf }): Promise<ToolCard> {
      const action = `Delete ${item}${place}`
      const { folders, blocks, prompts } = await itemsInFolder(id, list)
      if (!recursive) {
        const isEmpty = folders.length + blocks.length + prompts.length === 0
        if (!isEmpty) throw new LibraryToolError(409, FOLDER_NOT_EMPTY_MESSAGE)
        return { action, instead: { recursive: null } }
      }
      const names = [...folders, ...blocks, ...prompts].map(({ name }) => String(name))
      const before = names.length > 0 ? names.join('\n') : null
      const ids = [...blocks, ...prompts].map(({ id }) => String(id))
      const inIt = { label: 'All that is in it', before, after: null }
      return { action, instead: { recursive: inIt, users: await usersOf(ids) } }
    },
    async run({ id, recursive }, request) {
      await assertListed('folder', id, request)
      // What has come into it since the person was asked stays.
      const list = async (path: string) => {
        const items = await request(path)
        return Array.isArray(items) ? (items as Item[]) : []
      }
      const contents = recursive && idsOf(await itemsInFolder(id, list))
      const body = contents ? { contents } : undefined
      const query = recursive ? '?recursive=true' : ''
      await request(`/folders/${pathSegment(id)}${query}`, sending('DELETE', body))
      return textResult(`Folder ${id} deleted.`)
    },
  }),
  defineTool({
    name: 'move_block_to_folder',
    description: `Move a block into a folder, or to the root ("My Files") when \`folderId\` is null. ${FULL_ACCESS}`,
    input: { id: idParam, folderId: targetFolder },
    access: 'write',
    card: moveCard,
    run: ({ id, folderId }, request) =>
      answerOf(request(itemPath('block', id), sending('PATCH', { folderId }))),
  }),
  defineTool({
    name: 'move_prompt_to_folder',
    description: `Move a prompt into a folder, or to the root ("My Files") when \`folderId\` is null. ${FULL_ACCESS}`,
    input: { id: idParam, folderId: targetFolder },
    access: 'write',
    card: moveCard,
    run: ({ id, folderId }, request) =>
      answerOf(request(itemPath('prompt', id), sending('PATCH', { folderId }))),
  }),
  defineTool({
    name: 'move_items_to_folder',
    description: `Move many blocks or prompts into one folder (or to the root, "My Files", with \`folderId\` null) in one call. Pass \`itemType\` and the \`ids\`; call once per kind to move both. Use this instead of one move call per item. Each item moves under the rules of a single move: one in a library that connected apps may not change is refused and named in the result, while the rest move. When the library reaches its hourly change limit, the call stops there and lists the ids it did not try. ${FULL_ACCESS}`,
    input: {
      itemType: entityTypeParam,
      ids: z.array(idParam).min(1).max(MOVE_MANY_MAX),
      folderId: targetFolder,
    },
    access: 'write',
    async card({ itemType, ids, folderId }, { to, list }) {
      const moved = new Set(ids)
      const known = await allOf(itemType, list)
      const names = [...moved].map(
        (id) => known.find((entry) => entry.id === id)?.name ?? cannotBeShown(itemType),
      )
      const where = folderId === null ? 'out of their folders' : to
      return {
        action: `Move ${counted(moved.size, itemType)} ${where}`,
        tells: ['folderId'],
        instead: { ids: { label: 'Moved', before: null, after: names.join('\n') } },
      }
    },
    line({ itemType }, result, done) {
      const { moved, refused } = argumentsOf(result)
      if (typeof moved !== 'number') return done
      const left = Array.isArray(refused) ? refused.length : 0
      return `${done} ${counted(moved, itemType)}${left > 0 ? `, ${left} not moved` : ''}`
    },
    async run({ itemType, ids, folderId }, request) {
      const waiting = [...new Set(ids)]
      const movedIds: string[] = []
      const refused: { id: string; reason: string }[] = []
      let notTried: string[] = []
      for (const [at, id] of waiting.entries()) {
        try {
          await request(itemPath(itemType, id), sending('PATCH', { folderId }))
          movedIds.push(id)
        } catch (error) {
          if (!(error instanceof LibraryToolError)) throw error
          refused.push({ id, reason: error.message })
          if (error.status !== TOO_MANY_CHANGES) continue
          notTried = waiting.slice(at + 1)
          break
        }
      }
      if (movedIds.length === 0) {
        return refusal(`Nothing was moved. ${refused[0]?.reason ?? 'No ids were given.'}`)
      }
      return textResult({
        moved: movedIds.length,
        movedIds,
        ...(refused.length > 0 && { refused }),
        ...(notTried.length > 0 && { notTried }),
      })
    },
  }),
  defineTool({
    name: 'move_to_library',
    description: `Move a block or a prompt to another library (ids from list_libraries), with its version history, notes, expected outputs and attachments; its favorite is reset. A prompt in a team library can only use blocks of that library: a prompt that uses blocks from elsewhere is refused with the blocks named, and a second call with \`includeBlocks\` true moves those blocks too (\`includeBlocks\` is for prompts only). A block used by a prompt of another library is refused the same way, naming the prompts. A block embedded in a prompt moves only with its prompt. \`folderId\` files the item in a folder of the target library; without it the item is unfiled. ${LIBRARY_ACCESS_NOTE} You need write access to both libraries. ${FULL_ACCESS}`,
    input: {
      entityType: entityTypeParam,
      id: idParam,
      libraryId: idParam.describe('Id of the library to move it to.'),
      folderId: targetFolder.optional(),
      includeBlocks: z
        .boolean()
        .optional()
        .describe('Prompts only: also move the blocks the target library could not otherwise use.'),
    },
    access: 'write',
    async card({ entityType, id, libraryId, includeBlocks }, { item, library, stored, list }) {
      // Everybody there can read them.
      const [blocks, notes, outputs] = await Promise.all([
        includeBlocks ? blocksGoingAlong(stored, libraryId, list) : [],
        list(`${itemPath(entityType, id)}/notes`),
        list(`${itemPath(entityType, id)}/expected-outputs`),
      ])
      const along = [
        ...blocks.map(({ name }) => `Block ${quoted(String(name))}`),
        ...(notes.length > 0 ? [counted(notes.length, 'comment')] : []),
        ...(outputs.length > 0 ? [counted(outputs.length, 'expected output')] : []),
      ]
      return {
        action: `Move ${item} to ${library}`,
        tells: ['libraryId'],
        instead: {
          includeBlocks:
            along.length > 0
              ? { label: 'Goes along', before: null, after: along.join('\n') }
              : null,
        },
      }
    },
    async run({ entityType, id, ...target }, request) {
      if (entityType === 'block' && target.includeBlocks !== undefined) {
        return refusal(
          '`includeBlocks` only applies when moving a prompt. Move the block on its own, or move the prompt with includeBlocks.',
        )
      }
      return answerOf(request(`${itemPath(entityType, id)}/move`, sending('POST', target)))
    },
  }),
]

type Item = Readonly<Record<string, unknown>>

/** The shared blocks of a prompt that aren't in the other library yet. */
async function blocksGoingAlong(prompt: Item | null, libraryId: string, list: CardFacts['list']) {
  const refs = Array.isArray(prompt?.blockRefs) ? prompt.blockRefs : []
  const used = new Set(refs.map((ref) => argumentsOf(ref).blockId))
  const blocks = await allOf('block', list)
  return blocks.filter((block) => used.has(block.id) && block.libraryId !== libraryId)
}

/** Those in the archive, too. */
async function allOf(kind: 'block' | 'prompt', list: CardFacts['list']) {
  const lists = await Promise.all([`/${kind}s`, `/${kind}s?archived=true`].map(list))
  return lists.flat()
}

/** What a folder holds, with all that lies in folders below it. */
async function itemsInFolder(id: string, list: CardFacts['list']) {
  const all = await list('/folders')
  const inside = new Set<unknown>([id])
  // The loop also visits what it adds.
  for (const parent of inside) {
    for (const folder of all) if (folder.parentId === parent) inside.add(folder.id)
  }
  const isInside = ({ folderId }: Item) => inside.has(folderId)
  return {
    folders: all.filter((folder) => folder.id !== id && inside.has(folder.id)),
    blocks: (await list('/blocks')).filter(isInside),
    prompts: (await list('/prompts')).filter(isInside),
  }
}

function idsOf(items: Awaited<ReturnType<typeof itemsInFolder>>): FolderContents {
  const ids = (items: readonly Item[]) => items.map(({ id }) => String(id))
  const { folders, blocks, prompts } = items
  return { folders: ids(folders), blocks: ids(blocks), prompts: ids(prompts) }
}
