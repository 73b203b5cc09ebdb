import type { ExpectedOutput, ListDelta, Note } from '../../../shared/items.ts'
import type { EvaluationItem } from '../../../shared/schemas/ai.ts'
import type { CopyInput } from '../../../shared/schemas/blocks.ts'
import type { ExpectedOutputInput } from '../../../shared/schemas/expectedOutputs.ts'
import { pathSegment } from '../../../shared/schemas/ids.ts'
import type { NoteInput } from '../../../shared/schemas/notes.ts'
import { withAiRun } from './aiRuns.ts'
import { createLibraryQuery } from './createLibrary.ts'
import { request, sendJson } from './request.ts'

interface ItemTypes {
  item: object
  listed: object
  version: object
  input: { folderId?: string | null | undefined }
  patch: object
}

/**
 * What blocks and prompts can both do; `root` is "/blocks" or "/prompts". Operations that
 * take an id are async, so that one that can't be an id fails like any other call.
 */
export function itemOperations<Types extends ItemTypes>(root: string) {
  type Item = Types['item']
  type Listed = Types['listed']
  const pathOf = (id: string) => `${root}/${pathSegment(id)}`

  return {
    getAll: () => request<Listed[]>(root),
    getArchived: () => request<Listed[]>(`${root}?archived=true`),
    /** An empty cursor asks for the whole list. */
    since: (cursor: string) =>
      request<ListDelta<Listed>>(`${root}?since=${encodeURIComponent(cursor)}`),
    archivedSince: (cursor: string) =>
      request<ListDelta<Listed>>(`${root}?archived=true&since=${encodeURIComponent(cursor)}`),

    create: (input: Types['input'], aiRunId?: string) =>
      sendJson<Item>('POST', root + createLibraryQuery(input.folderId), withAiRun(input, aiRunId)),
    update: async (id: string, patch: Types['patch'], aiRunId?: string) =>
      sendJson<Item>('PATCH', pathOf(id), withAiRun(patch, aiRunId)),
    delete: async (id: string) => sendJson('DELETE', pathOf(id)),
    copy: async (id: string, input: CopyInput) =>
      sendJson<Item>('POST', `${pathOf(id)}/copy`, input),
    archive: async (id: string) => sendJson<Item>('POST', `${pathOf(id)}/archive`),
    restore: async (id: string) => sendJson<Item>('POST', `${pathOf(id)}/restore`),

    versions: async (id: string) => request<Types['version'][]>(`${pathOf(id)}/versions`),
    evaluation: async (id: string) => request<EvaluationItem>(`${pathOf(id)}/evaluation`),
    notes: async (id: string) => request<Note[]>(`${pathOf(id)}/notes`),
    addNote: async (id: string, input: NoteInput) =>
      sendJson<Note>('POST', `${pathOf(id)}/notes`, input),
    expectedOutputs: async (id: string) =>
      request<ExpectedOutput[]>(`${pathOf(id)}/expected-outputs`),
    addExpectedOutput: async (id: string, input: ExpectedOutputInput) =>
      sendJson<ExpectedOutput>('POST', `${pathOf(id)}/expected-outputs`, input),
  }
}
