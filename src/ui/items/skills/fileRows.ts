/** The list of a Skill's files as it is shown, with what is wrong with them. */
import type { SkillFileKind } from '../../../shared/items.ts'
import {
  checkSkillFilePath,
  checkSkillFiles,
  skillLinkedPaths,
} from '../../../shared/skills/skillFiles.ts'
import { readingKey, readsTheSame } from '../../../shared/text/readingKey.ts'
import { formatBytes, linkedDocumentName, type SkillFileDraft } from './files.ts'

export interface SkillFileRow {
  key: string
  path: string
  kind: SkillFileKind
  badge: string
  /** The linked document, or the size of the text. */
  detail: string
  /** SKILL.md mentions its path. */
  linked: boolean
  linkedLine: string
  problems: readonly string[]
  notes: readonly string[]
}

export function fileRows(drafts: readonly SkillFileDraft[], skillMd: string): SkillFileRow[] {
  const linkedPaths = skillLinkedPaths(
    skillMd,
    drafts.map(({ path }) => path),
  )
  const { byKey } = checkDraftFiles(drafts)
  return drafts.map((draft) => {
    const { key, path, kind, missing, archived } = draft
    const isLink = kind === 'link'
    const linked = linkedPaths.has(path)
    const problems = byKey.get(key) ?? []
    return {
      key,
      path,
      kind,
      badge: isLink ? 'Linked document' : 'Kept in this Skill',
      detail: isLink ? linkedDocumentName(draft) : formatBytes(draft.bytes),
      linked,
      linkedLine: linked ? 'Linked from SKILL.md' : 'Not linked from SKILL.md yet',
      problems: missing
        ? [...problems, `‘${path}’ points to a document that is no longer in your library.`]
        : problems,
      notes: archived && !missing ? ['This document is archived. Its text is still used.'] : [],
    }
  })
}

/** The problems of the whole list: by the files that they name, and the others. */
export function checkDraftFiles(drafts: readonly SkillFileDraft[]) {
  const byKey = new Map<string, string[]>()
  const general: string[] = []
  for (const { code, message } of checkSkillFiles(
    drafts.map(({ path, bytes }) => ({ path, bytes })),
  )) {
    // Two files whose paths differ in letter case alone own their problem together.
    const words = readingKey(message)
    const owners = drafts.filter(({ path }) => words.includes(readingKey(`‘${path}’`)))
    if (code === 'files-limits' || owners.length === 0) general.push(message)
    else for (const { key } of owners) byKey.set(key, [...(byKey.get(key) ?? []), message])
  }
  return { byKey, general }
}

/** Why a file can't get this path; null for a good one, and for an empty one. */
export function pathProblemMessage(
  path: string,
  drafts: readonly SkillFileDraft[],
  /** The file that is edited. */
  ownKey: string | null,
): string | null {
  if (path === '') return null
  const problem = checkSkillFilePath(path)
  if (problem) return problem.message
  const isTaken = drafts.some((draft) => draft.key !== ownKey && readsTheSame(draft.path, path))
  return isTaken ? `‘${path}’ is used more than once.` : null
}
