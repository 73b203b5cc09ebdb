import { AppError } from '../../../shared/errors.ts'

/** Something that sync refuses to do, with its sentence from `SYNC_MESSAGES`. */
export class SyncError extends AppError {}
