import { BlockInputSchema, BlockPatchSchema, CopyInputSchema } from '../../schemas/blocks.ts'
import {
  FULL_ACCESS,
  FULL_ACCESS_IN_SETTINGS,
  LIBRARY_ACCESS_NOTE,
  LIST_LIBRARY_NOTE,
} from './notes.ts'
import {
  answerOf,
  defineTool,
  idParam,
  inLibrary,
  itemPath,
  libraryIdParam,
  sending,
  textResult,
} from './tool.ts'

export const blockTools = [
  defineTool({
    name: 'list_blocks',
    description: `List all saved prompt blocks, in every library you can see.${LIST_LIBRARY_NOTE}`,
    input: {},
    access: 'read',
    run: (_input, request) => answerOf(request('/blocks')),
  }),
  defineTool({
    name: 'get_block',
    description:
      "Get a single block by id. Use this when you already have the id (e.g. from list_blocks or a prompt's blockRefs) and just need that one block's full content.",
    input: { id: idParam },
    access: 'read',
    run: ({ id }, request) => answerOf(request(itemPath('block', id))),
  }),
  defineTool({
    name: 'create_block',
    description: `Create a new reusable prompt block, in the personal library unless \`libraryId\` names another. ${LIBRARY_ACCESS_NOTE} ${FULL_ACCESS_IN_SETTINGS}`,
    input: { ...BlockInputSchema.shape, libraryId: libraryIdParam },
    access: 'write',
    run: ({ libraryId, ...block }, request) =>
      answerOf(request(inLibrary('/blocks', libraryId), sending('POST', block))),
  }),
  defineTool({
    name: 'update_block',
    description: `Update an existing prompt block. ${FULL_ACCESS}`,
    input: { id: idParam, ...BlockPatchSchema.shape },
    access: 'write',
    run: ({ id, ...patch }, request) =>
      answerOf(request(itemPath('block', id), sending('PATCH', patch))),
  }),
  defineTool({
    name: 'copy_block',
    description: `Make a full copy of a block in \`folderId\`: its core fields and its expected outputs, whose attachments are duplicated, so they are independent of the source's. Notes are not copied: a note is a log about the source item's own history, not content the item carries. \`name\` defaults to the source's name followed by " (copy)"; a given name is used exactly. Rating and favorite always start afresh on the copy. ${FULL_ACCESS}`,
    input: { id: idParam, ...CopyInputSchema.shape },
    access: 'write',
    run: ({ id, ...copy }, request) =>
      answerOf(request(`${itemPath('block', id)}/copy`, sending('POST', copy))),
  }),
  defineTool({
    name: 'delete_block',
    description: `Delete a prompt block by id. ${FULL_ACCESS}`,
    input: { id: idParam },
    access: 'write',
    async run({ id }, request) {
      await request(itemPath('block', id), sending('DELETE'))
      return textResult(`Block ${id} deleted.`)
    },
  }),
  defineTool({
    name: 'archive_block',
    description: `Archive a block — hides it from the default block list without deleting it or its version/note/expected-output history; still restorable. Prefer this over delete_block when the block might be needed again. ${FULL_ACCESS}`,
    input: { id: idParam },
    access: 'write',
    run: ({ id }, request) =>
      answerOf(request(`${itemPath('block', id)}/archive`, sending('POST'))),
  }),
  defineTool({
    name: 'restore_block',
    description: `Restore a previously archived block so it appears in the default block list again. ${FULL_ACCESS}`,
    input: { id: idParam },
    access: 'write',
    run: ({ id }, request) =>
      answerOf(request(`${itemPath('block', id)}/restore`, sending('POST'))),
  }),
]
