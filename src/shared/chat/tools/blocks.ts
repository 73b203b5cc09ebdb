import { BlockInputSchema, BlockPatchSchema } from '../../schemas/blocks.ts'
import { lifeTools } from './lifeTools.ts'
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
    input: {
      ...BlockInputSchema.shape,
      type: BlockInputSchema.shape.type.describe(
        'What part of a prompt it is, such as Role or Task (get_config lists the types).',
      ),
      libraryId: libraryIdParam,
    },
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
  ...lifeTools('block', {
    copied: 'its core fields and its expected outputs',
    deleted: 'Delete a prompt block by id.',
  }),
]
