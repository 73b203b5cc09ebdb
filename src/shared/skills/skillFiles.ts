/*
 * Checks the paths and sizes of a Skill's supporting files and finds which of them the SKILL.md
 * text mentions. `checkSkillFiles` puts each path through `checkSkillFilePath`, then compares the
 * usable ones with each other and adds up their bytes. Faults come back as messages in a list, so
 * one call can report several. Paths are compared by their `readingKey`, while a message on a
 * single file shows its path as given.
 */
import { readingKey } from '../text/readingKey.ts'
import { charCount } from './counts.ts'
import {
  DEFAULT_FILE_LIMITS,
  FILE_LIMITS_MESSAGE,
  SKILL_FILE_NAME,
  SKILL_PATH_MAX,
  SKILL_PATH_SEGMENTS_MAX,
} from './limits.ts'
import type { SkillMessage } from './skillBuild.ts'

/** A file as the checks see it; a link to a document has no bytes of its own. */
export type SkillFileEntry = { path: string; text?: string; bytes?: number }

/** The problem with the path of one file, if there is any. */
export function checkSkillFilePath(path: string): SkillMessage | null {
  const reason = pathFault(path)
  return reason === null ? null : pathProblem(path, reason)
}

function pathProblem(path: string, reason: string): SkillMessage {
  return fileProblem('file-path', `‘${path}’ can't be used as a file path: ${reason}.`)
}

function fileProblem(code: string, message: string): SkillMessage {
  return { code, field: 'files', message }
}

/**
 * Gives the first fault alone, so the order of the tests picks the message: ‘C:/a’ is told about
 * its drive letter before the test for ‘:’ sees it, and ‘a/’ about its last / before the split
 * finds an empty name.
 */
function pathFault(path: string): string | null {
  if (path === '') return 'it is empty'
  if (path.includes('\\')) return 'use / between folders, not \\'
  if (path.startsWith('/')) return 'it must not start with /'
  if (/^[A-Za-z]:/.test(path)) return 'it must not start with a drive letter'
  if (/[\u0000-\u001f\u007f]/.test(path)) return 'it has a control character'
  if (/[<>:"|?*]/.test(path)) return 'it must not use any of < > : " | ? *'
  if (charCount(path) > SKILL_PATH_MAX) return 'it is longer than 200 characters'
  if (path.endsWith('/')) return 'it must not end with /'

  const parts = path.split('/')
  if (parts.includes('')) return 'it has an empty folder name'
  if (parts.includes('.') || parts.includes('..')) return "‘.’ and ‘..’ can't be used"
  if (parts.length > SKILL_PATH_SEGMENTS_MAX) return 'it has more than 5 folders and names'
  // Compares the whole path, so ‘skill.md’ is refused in any case of letters, but ‘docs/SKILL.md’
  // passes.
  const isMainFile = path.toLowerCase() === SKILL_FILE_NAME.toLowerCase()
  return isMainFile ? 'SKILL.md is made from the Skill itself' : null
}

/** The problems of a Skill's whole list of files. */
export function checkSkillFiles(files: readonly SkillFileEntry[]): SkillMessage[] {
  const { fileMaxBytes, filesMax, totalMaxBytes } = DEFAULT_FILE_LIMITS
  const problems: SkillMessage[] = []
  // Filled before the loop starts, so a clash of ‘a’ with ‘a/b.md’ is found whichever comes first.
  const paths = new Set(files.map((file) => readingKey(file.path)))
  const seen = new Set<string>()
  const clashes = new Set<string>()
  let totalBytes = 0
  let isOverLimits = files.length > filesMax

  for (const file of files) {
    const problem = checkSkillFilePath(file.path)
    if (problem) {
      problems.push(problem)
      // A path with a fault gets no further checks and its bytes stay out of the total, though the
      // file still counts towards `filesMax`.
      continue
    }
    const path = readingKey(file.path)
    if (seen.has(path)) {
      problems.push(fileProblem('file-duplicate', `‘${file.path}’ is used more than once.`))
    }
    seen.add(path)
    for (const folder of foldersOf(path)) {
      // `clashes` keeps this to one message for a folder, however many files lie in it.
      if (!paths.has(folder) || clashes.has(folder)) continue
      clashes.add(folder)
      const message = `‘${folder}’ is used as both a file and a folder.`
      problems.push(fileProblem('file-folder-clash', message))
    }
    if (file.text?.includes('\0')) {
      problems.push(fileProblem('file-not-text', `‘${file.path}’ isn't a text file.`))
    }
    // Given bytes win over the text. With neither, the encoder takes undefined as empty text and
    // the size is 0.
    const bytes = file.bytes ?? new TextEncoder().encode(file.text).length
    totalBytes += bytes
    if (bytes > fileMaxBytes) isOverLimits = true
  }

  if (isOverLimits || totalBytes > totalMaxBytes) {
    problems.push(fileProblem('files-limits', FILE_LIMITS_MESSAGE))
  }
  return problems
}

/** The folders that lead to a file, from the top. */
function foldersOf(path: string): string[] {
  const folders = path.split('/').slice(0, -1)
  return folders.map((_folder, index) => folders.slice(0, index + 1).join('/'))
}

/** The files that the SKILL.md text mentions. */
export function skillLinkedPaths(skillMd: string, paths: readonly string[]): Set<string> {
  // A link may write an accent as a sign of its own, and any sign as its bytes.
  const text = (skillMd + skillMd.replace(/(?:%[0-9a-f]{2})+/gi, fromBytes)).normalize('NFC')
  // The empty path is left out because any text includes the empty string.
  return new Set(paths.filter((path) => path !== '' && text.includes(path.normalize('NFC'))))
}

function fromBytes(escaped: string): string {
  // Works on a whole run of escapes, since one letter can need several: ‘%C3%A9’ is ‘é’. Bytes
  // that aren't UTF-8, such as ‘%ff’, make `decodeURIComponent` throw and stay as written.
  try {
    return decodeURIComponent(escaped)
  } catch {
    return escaped
  }
}
