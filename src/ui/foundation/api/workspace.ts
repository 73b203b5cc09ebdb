import type { ImportSummary } from '../../../shared/schemas/bundles.ts'
import { ask, askWithFile } from './ask.ts'

/** A library as one file. Its export goes over the bridge. */
export const workspace = {
  /** Into the personal library, if none is named. */
  import: (file: Blob, mode: ImportSummary['mode'], libraryId?: string) =>
    askWithFile('POST /workspace/import', { mode, libraryId }, file),
}

export const packs = {
  list: () => ask('GET /packs'),
  add: (id: string) => ask('POST /packs/:id/add', { id }, {}),
  /** `bundle`: the parsed file. */
  addFromFile: (bundle: unknown) => ask('POST /packs/add-file', {}, { bundle }),
}
