/** The supporting files of a Skill while they are edited, and the list of them that a save sends. */
import { AppError } from '../../../shared/errors.ts'
import type { SkillFileKind } from '../../../shared/items.ts'
import type {
  SkillFileInput,
  SkillFileSummary,
  SkillFileWithText,
} from '../../../shared/schemas/skills.ts'
import { readingKey } from '../../../shared/text/readingKey.ts'

export interface SkillFileDraft {
  /** Names it on screen; never saved. */
  key: string
  /** Null: added since the last save. */
  id: string | null
  path: string
  kind: SkillFileKind
  /** Of its text; a link has none of its own. */
  bytes: number
  /** Null: a stored text that hasn't been read. */
  text: string | null
  /** The stored text in whose place this one was written; null: it is as it is stored. */
  replacedText: string | null
  documentId: string | null
  /** Null: the document is gone. */
  linkedName: string | null
  /** Of a link: there is no such document in this library any more. */
  missing: boolean
  /** Of a link: its document is archived, and still used. */
  archived: boolean
}

export function draftsFromSummaries(summaries: readonly SkillFileSummary[]): SkillFileDraft[] {
  return summaries.map(({ id, path, kind, bytes, ...link }) => ({
    key: crypto.randomUUID(),
    id,
    path,
    kind,
    bytes,
    text: null,
    replacedText: null,
    documentId: link.linkedPromptId,
    linkedName: link.linkedName,
    missing: link.missing ?? false,
    archived: link.archived ?? false,
  }))
}

export function newTextFile(path: string, text: string): SkillFileDraft {
  return {
    ...newFile(path),
    kind: 'text',
    bytes: textBytes(text),
    text,
    replacedText: '',
  }
}

interface LinkedDocument {
  id: string
  name: string
}

export function newLinkedFile(path: string, document: LinkedDocument): SkillFileDraft {
  return { ...newFile(path), kind: 'link', documentId: document.id, linkedName: document.name }
}

export function withText(
  file: SkillFileDraft,
  path: string,
  text: string,
  /** As the file had it before. */
  lastText: string,
): SkillFileDraft {
  const replacedText = file.replacedText ?? (text === lastText ? null : lastText)
  return { ...file, path, text, replacedText, bytes: textBytes(text) }
}

/** `document`: the one that the file now links to; without it, the file keeps the one that it has. */
export function withLink(
  file: SkillFileDraft,
  path: string,
  document: LinkedDocument | undefined,
): SkillFileDraft {
  if (!document) return { ...file, path }
  const { id, name } = document
  return { ...file, path, documentId: id, linkedName: name, missing: false, archived: false }
}

function newFile(path: string) {
  return {
    key: crypto.randomUUID(),
    id: null,
    path,
    bytes: 0,
    text: null,
    replacedText: null,
    documentId: null,
    linkedName: null,
    missing: false,
    archived: false,
  }
}

/** The same file as it is now: a form that has begun anew since has other keys, and perhaps saved it. */
export function currentFile(
  files: readonly SkillFileDraft[],
  { key, id, path }: SkillFileDraft,
): SkillFileDraft | undefined {
  return (
    files.find((file) => file.key === key) ??
    files.find((file) => id !== null && file.id === id) ??
    files.find((file) => file.path === path)
  )
}

export function linkedDocumentName({ linkedName }: SkillFileDraft): string {
  return linkedName ?? 'A document that is no longer in your library'
}

/** The size of a text in UTF-8. */
function textBytes(text: string): number {
  return new Blob([text]).size
}

export function formatBytes(bytes: number): string {
  if (bytes < 1024) return `${bytes} ${bytes === 1 ? 'byte' : 'bytes'}`
  return bytes < 1024 ** 2
    ? `${(bytes / 1024).toFixed(1)} KB`
    : `${(bytes / 1024 ** 2).toFixed(1)} MB`
}

/** Whether a save has files to send. Their order counts for nothing. */
export function filesDiffer(
  saved: readonly SkillFileSummary[],
  drafts: readonly SkillFileDraft[],
): boolean {
  const savedById = new Map(saved.map((file) => [file.id, file]))
  return (
    saved.length !== drafts.length ||
    drafts.some((draft) => isEdited(draft, draft.id === null ? undefined : savedById.get(draft.id)))
  )
}

function isEdited(
  { path, kind, replacedText, documentId }: SkillFileDraft,
  saved: SkillFileSummary | undefined,
): boolean {
  if (saved?.path !== path || saved.kind !== kind) return true
  return kind === 'text' ? replacedText !== null : documentId !== saved.linkedPromptId
}

/** The files as somebody else has saved them meanwhile, with what was edited here. */
export function withNewsOfFiles(
  drafts: readonly SkillFileDraft[],
  before: readonly SkillFileSummary[],
  now: readonly SkillFileSummary[],
): SkillFileDraft[] {
  const lastById = new Map(before.map((file) => [file.id, file]))
  const nowIds = new Set(now.map(({ id }) => id))
  const edited = drafts.filter((draft) => {
    // Renamed here and removed by others: its text was never read, and is gone.
    const isLost = draft.kind === 'text' && draft.text === null && !nowIds.has(draft.id ?? '')
    return !isLost && isEdited(draft, lastById.get(draft.id ?? ''))
  })
  const ownIds = new Set(edited.map(({ id }) => id))
  const ownPaths = new Set(edited.map(({ path }) => readingKey(path)))
  const keys = new Map(drafts.map(({ id, key }) => [id, key]))
  const others = now.filter(({ id, path }) => {
    const isRemovedHere = lastById.has(id) && !keys.has(id)
    return !isRemovedHere && !ownIds.has(id) && !ownPaths.has(readingKey(path))
  })
  // One of them may be open in its dialog, which finds it by its key.
  const taken = draftsFromSummaries(others).map((file) => ({
    ...file,
    key: keys.get(file.id) ?? file.key,
  }))
  return [...taken, ...edited]
}

/** The same for what they began from: of a file that was edited or removed here, it stays. */
export function withNewsOfSaved(
  drafts: readonly SkillFileDraft[],
  before: readonly SkillFileSummary[],
  now: readonly SkillFileSummary[],
): SkillFileSummary[] {
  const beforeById = new Map(before.map((file) => [file.id, file]))
  const draftsById = new Map(drafts.map((draft) => [draft.id, draft]))
  return now.map((file) => {
    const last = beforeById.get(file.id)
    const draft = draftsById.get(file.id)
    return last && (!draft || isEdited(draft, last)) ? last : file
  })
}

/** What a save says that the files were; `stored`: as they are by then. */
export function beganFiles(
  saved: readonly SkillFileSummary[],
  drafts: readonly SkillFileDraft[],
  stored: readonly SkillFileWithText[],
) {
  const draftsById = new Map(drafts.map((draft) => [draft.id, draft]))
  const storedById = new Map(stored.map((file) => [file.id, file]))
  return saved.map(({ id, path, linkedPromptId, updatedAt }) => {
    if (linkedPromptId !== null) return { path, documentId: linkedPromptId }
    const draft = draftsById.get(id)
    const now = storedById.get(id)
    // Whoever removes a file has seen the text that it had then.
    const isAsSeen = draft !== undefined || now?.updatedAt === updatedAt
    return { path, text: draft?.replacedText ?? (isAsSeen ? (now?.text ?? '') : '') }
  })
}

/**
 * Always all files that the Skill is to have: the back end removes the others. `storedTexts` has
 * those that haven't been read here, by the ids of their files.
 */
export function filesToInput(
  drafts: readonly SkillFileDraft[],
  storedTexts: ReadonlyMap<string, string>,
): SkillFileInput[] {
  return drafts.map(({ id, path, kind, text, documentId }) => {
    const current = id === null ? {} : { id }
    if (kind === 'link') return { ...current, path, documentId: documentId ?? '' }
    const wholeText = text ?? (id === null ? undefined : storedTexts.get(id))
    if (wholeText === undefined) throw new UnreadFileError(path)
    return { ...current, path, text: wholeText }
  })
}

/** Sent without its text, the file would lose it. */
class UnreadFileError extends AppError {
  constructor(path: string) {
    super(400, `The text of ‘${path}’ was not read.`)
  }
}
