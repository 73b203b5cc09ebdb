// What belongs to a block or a prompt: versions, comments and expected outputs.

import { ExpectedOutputInputObjectSchema } from '../../schemas/expectedOutputs.ts'
import { pathSegment } from '../../schemas/ids.ts'
import { NoteInputSchema, NotePatchSchema } from '../../schemas/notes.ts'
import { argumentsOf, givenText } from '../words/arguments.ts'
import { FULL_ACCESS } from './notes.ts'
import {
  answerOf,
  type CardFacts,
  defineTool,
  entityTypeParam,
  idParam,
  itemPath,
  sending,
  type ToolCard,
  textResult,
} from './tool.ts'

const outputFields = ExpectedOutputInputObjectSchema.shape
const owner = { entityType: entityTypeParam, entityId: idParam }

/** It has no name to tell it by. */
function deletedTextCard(_input: unknown, { item, stored }: CardFacts): ToolCard {
  const gone = (label: string, text: unknown) => {
    const before = givenText(text)
    return before === null ? null : { label, before, after: null }
  }
  const file = gone('File', argumentsOf(stored?.attachment).filename)
  return {
    action: `Delete ${item}`,
    instead: { content: gone('Text', stored?.content), attachment: file },
  }
}

export const attachedTools = [
  defineTool({
    name: 'list_versions',
    description:
      'List the saved edit history of a block or prompt, newest first. Each entry has its full content at that time, so there is no separate tool for one version. Use this to review changes or recover an earlier text.',
    input: owner,
    access: 'read',
    run: ({ entityType, entityId }, request) =>
      answerOf(request(`${itemPath(entityType, entityId)}/versions`)),
  }),
  defineTool({
    name: 'list_notes',
    description: 'List timestamped notes/comments on a block or prompt, oldest first.',
    input: owner,
    access: 'read',
    run: ({ entityType, entityId }, request) =>
      answerOf(request(`${itemPath(entityType, entityId)}/notes`)),
  }),
  defineTool({
    name: 'create_note',
    description: `Add a timestamped note/comment to a block or prompt — e.g. testing results or usage notes. ${FULL_ACCESS}`,
    input: { ...owner, ...NoteInputSchema.shape },
    access: 'write',
    run: ({ entityType, entityId, ...note }, request) =>
      answerOf(request(`${itemPath(entityType, entityId)}/notes`, sending('POST', note))),
  }),
  defineTool({
    name: 'update_note',
    description: `Edit the content and/or author of an existing note by id. ${FULL_ACCESS}`,
    input: { id: idParam, ...NotePatchSchema.shape },
    access: 'write',
    run: ({ id, ...patch }, request) =>
      answerOf(request(`/notes/${pathSegment(id)}`, sending('PATCH', patch))),
  }),
  defineTool({
    name: 'delete_note',
    description: `Delete a note by id. ${FULL_ACCESS}`,
    input: { id: idParam },
    access: 'write',
    card: deletedTextCard,
    async run({ id }, request) {
      await request(`/notes/${pathSegment(id)}`) // refuses where there is none
      await request(`/notes/${pathSegment(id)}`, sending('DELETE'))
      return textResult(`Note ${id} deleted.`)
    },
  }),
  defineTool({
    name: 'list_expected_outputs',
    description:
      'List timestamped expected-output/test-result entries on a block or prompt, newest first. Each entry is an append-only snapshot — only creation and deletion, never in-place edits.',
    input: owner,
    access: 'read',
    run: ({ entityType, entityId }, request) =>
      answerOf(request(`${itemPath(entityType, entityId)}/expected-outputs`)),
  }),
  defineTool({
    name: 'create_expected_output',
    description: `Add an expected-output or test-result entry to a block or prompt. The AI tool and model used are required, and content or an attachment (or both) must be given. Attachments are base64 data of at most 25 MB, which is impractical over the standard input and output channel for large files, so text-only entries are the common case here. ${FULL_ACCESS}`,
    // An attachment is enough.
    input: { ...owner, ...outputFields, content: outputFields.content.default('') },
    access: 'write',
    run: ({ entityType, entityId, ...output }, request) =>
      answerOf(
        request(`${itemPath(entityType, entityId)}/expected-outputs`, sending('POST', output)),
      ),
  }),
  defineTool({
    name: 'delete_expected_output',
    description: `Delete an expected-output/test-result entry by id. ${FULL_ACCESS}`,
    input: { id: idParam },
    access: 'write',
    card: deletedTextCard,
    async run({ id }, request) {
      await request(`/expected-outputs/${pathSegment(id)}`) // refuses where there is none
      await request(`/expected-outputs/${pathSegment(id)}`, sending('DELETE'))
      return textResult(`Expected output ${id} deleted.`)
    },
  }),
]
