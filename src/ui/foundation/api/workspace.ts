import type {
  BackupContentsInput,
  BackupRestoreInput,
  BackupSettingsPatch,
} from '../../../shared/schemas/backups.ts'
import type { ImportSummary } from '../../../shared/schemas/bundles.ts'
import { untilDone } from '../runningWork.ts'
import { ask, askWithFile } from './ask.ts'

/** A library as one file. Its export goes over the window's bridge. */
export const workspace = {
  /** Into the personal library, if none is named. */
  import: (file: Blob, mode: ImportSummary['mode'], libraryId?: string) =>
    untilDone(askWithFile('POST /workspace/import', { mode, libraryId }, file)),
  /** Null where the person cancelled. */
  export: (fileName: string, libraryId?: string) =>
    untilDone(window.brindleWick!.exportLibrary(fileName, libraryId)),
}

export const packs = {
  list: () => ask('GET /packs'),
  add: (pack: string) => ask('POST /packs/:pack/add', { pack }, {}),
  /** `bundle`: the parsed file. */
  addFromFile: (bundle: unknown) => ask('POST /packs/add-file', {}, { bundle }),
}

export const backup = {
  status: () => ask('GET /backup'),
  update: (patch: BackupSettingsPatch) => ask('PATCH /backup', {}, patch),
  now: () => ask('POST /backup/now'),
  files: (folder: string) => ask('GET /backup/files', { folder }),
  contents: (input: BackupContentsInput) => ask('POST /backup/contents', {}, input),
  restore: (input: BackupRestoreInput) => untilDone(ask('POST /backup/restore', {}, input)),
}
