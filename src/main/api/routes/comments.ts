import type { EntityType } from '../../../shared/items.ts'
import { withBegan } from '../../../shared/schemas/began.ts'
import { ExpectedOutputInputSchema } from '../../../shared/schemas/expectedOutputs.ts'
import { NoteInputSchema, NotePatchSchema } from '../../../shared/schemas/notes.ts'
import {
  createExpectedOutput,
  deleteExpectedOutput,
  getExpectedOutput,
  getExpectedOutputAttachment,
  getExpectedOutputs,
} from '../../library/expectedOutputs.ts'
import { createNote, deleteNote, getNote, getNotes, updateNote } from '../../library/notes.ts'
import { libraryOf, NOT_FOUND, notFound, requireLibraryOf } from '../requestHelpers.ts'
import { ANSWERED, route } from '../route.ts'
import { toSave } from '../textsToSave.ts'

const NOTE_MISSING = 'Note not found'

export const commentRoutes = [
  ...commentsOf('block', '/blocks'),
  ...commentsOf('prompt', '/prompts'),

  route('GET', '/expected-outputs/:id', {}, ({ id }) => {
    const missing = 'Expected output not found'
    const libraryId = requireLibraryOf('expectedOutput', id, missing)
    return getExpectedOutput(id, libraryId) ?? notFound(missing)
  }),
  route('DELETE', '/expected-outputs/:id', { status: 204 }, ({ id }) => {
    const libraryId = libraryOf('expectedOutput', id)
    if (libraryId !== null) deleteExpectedOutput(id, libraryId)
  }),

  route('GET', '/expected-outputs/:id/attachment', {}, ({ id, response }) => {
    const missing = 'Attachment not found'
    const libraryId = requireLibraryOf('expectedOutput', id, missing)
    const { data, filename, mimeType } =
      getExpectedOutputAttachment(id, libraryId) ?? notFound(missing)
    response.writeHead(200, {
      'Content-Type': isHeaderText(mimeType) ? mimeType : 'application/octet-stream',
      'Content-Disposition': `inline; filename="${encodeURIComponent(filename.toWellFormed())}"`,
      'Content-Length': data.length,
      // The file is somebody's own: no page may be made to run it as anything else.
      'X-Content-Type-Options': 'nosniff',
    })
    response.end(data)
    return ANSWERED
  }),

  route('GET', '/notes/:id', {}, ({ id }) => {
    const libraryId = requireLibraryOf('note', id, NOTE_MISSING)
    return getNote(id, libraryId) ?? notFound(NOTE_MISSING)
  }),
  route('PATCH', '/notes/:id', { body: withBegan(NotePatchSchema) }, async ({ id, body }) => {
    const libraryId = requireLibraryOf('note', id, NOTE_MISSING)
    const save = await toSave('remark', body, getNote(id, libraryId))
    return updateNote(id, save, libraryId) ?? notFound(NOTE_MISSING)
  }),
  route('DELETE', '/notes/:id', { status: 204 }, ({ id }) => {
    const libraryId = libraryOf('note', id)
    if (libraryId !== null) deleteNote(id, libraryId)
  }),
]

/** Name and type of an attachment are whatever its sender gave. */
function isHeaderText(text: string): boolean {
  return /^[\x20-\x7e]+$/.test(text)
}

/** The comments and expected outputs of blocks or of prompts. */
function commentsOf(type: EntityType, path: '/blocks' | '/prompts') {
  const missing = NOT_FOUND[type]
  return [
    route('GET', `${path}/:id/notes`, {}, ({ id }) => {
      const libraryId = libraryOf(type, id)
      return libraryId === null ? [] : getNotes(type, id, libraryId)
    }),
    route(
      'POST',
      `${path}/:id/notes`,
      { body: NoteInputSchema, status: 201 },
      async ({ id, body }) => {
        const libraryId = requireLibraryOf(type, id, missing)
        return createNote(type, id, await toSave('remark', body), libraryId) ?? notFound(missing)
      },
    ),
    route('GET', `${path}/:id/expected-outputs`, {}, ({ id }) => {
      const libraryId = libraryOf(type, id)
      return libraryId === null ? [] : getExpectedOutputs(type, id, libraryId)
    }),
    route(
      'POST',
      `${path}/:id/expected-outputs`,
      { body: ExpectedOutputInputSchema, status: 201 },
      async ({ id, body }) => {
        const libraryId = requireLibraryOf(type, id, missing)
        const { content } = await toSave('remark', { content: body.content })
        return createExpectedOutput(type, id, { ...body, content }, libraryId) ?? notFound(missing)
      },
    ),
  ]
}
