/** Finds the Skill in a zip file, however its packer has laid it out. */
import { AppError } from '../../../shared/errors.ts'
import { SKILL_FILE_NAME } from '../../../shared/skills/limits.ts'
import { readZip, ZipReadError, zipPath } from '../../../shared/skills/readZip.ts'
import { counted } from '../../../shared/text/counted.ts'
import { findNameReader } from './fileNames.ts'

interface SkillZip {
  skillMd: string
  /** Their paths begin in the Skill's folder. */
  files: { path: string; text: string }[]
  /** What was left behind, and why: sentences for the person. */
  notImported: string[]
}

/** Why a file holds no Skill that can be imported, as the person is told. */
export class SkillImportError extends AppError {
  constructor(message: string) {
    super(400, message)
  }
}

/** Stands for bytes that are no UTF-8. */
const UNREADABLE_SIGN = '\ufffd'
const NOT_TEXT = "isn't a text file"
const TOO_BIG = 'is over 1 MB'

export async function readSkillZip(bytes: Uint8Array<ArrayBuffer>): Promise<SkillZip> {
  const contents = await unpack(bytes)
  const unpacked = contents.files.filter(({ path }) => !isJunk(path))
  const tooBig = contents.skipped.filter((path) => !isJunk(path))
  const paths = [...unpacked.map(({ path }) => path), ...tooBig]
  const folder = skillFolder(paths)

  let skillMd = ''
  const files: SkillZip['files'] = []
  const notImported: string[] = []
  const outside = paths.filter((path) => !path.startsWith(folder)).length
  // Around a Skill in a repository, nobody would read all their names.
  if (!isNear(folder) && outside > 0) {
    const are = outside === 1 ? 'is' : 'are'
    notImported.push(`${counted(outside, 'file')} ${are} outside the Skill's folder`)
  }
  for (const { path, data } of unpacked) {
    if (!path.startsWith(folder)) {
      if (isNear(folder)) notImported.push(`‘${path}’ is outside the Skill's folder`)
      continue
    }
    const inFolder = path.slice(folder.length)
    const text = textOf(data)
    if (inFolder === SKILL_FILE_NAME) {
      if (text === null) throw new SkillImportError(`The SKILL.md in this .zip ${NOT_TEXT}.`)
      skillMd = text
    } else if (text === null) notImported.push(`‘${inFolder}’ ${NOT_TEXT}`)
    else {
      files.push({ path: inFolder, text })
      if (inFolder.includes(UNREADABLE_SIGN)) {
        notImported.push(`The name of ‘${inFolder}’ can't be read: give the file its name again`)
      }
    }
  }
  for (const path of tooBig.filter((path) => path.startsWith(folder))) {
    const inFolder = path.slice(folder.length)
    if (inFolder === SKILL_FILE_NAME) {
      throw new SkillImportError(`The SKILL.md in this .zip ${TOO_BIG}.`)
    }
    notImported.push(`‘${inFolder}’ ${TOO_BIG}`)
  }
  return { skillMd, files, notImported }
}

async function unpack(bytes: Uint8Array<ArrayBuffer>) {
  try {
    const { files, skipped } = await readZip(bytes)
    return { files: withReadableNames(files), skipped }
  } catch (error) {
    throw error instanceof ZipReadError ? new SkillImportError(error.message) : error
  }
}

type Unpacked = Awaited<ReturnType<typeof readZip>>['files']

function withReadableNames(files: Unpacked): Unpacked {
  const isOdd = ({ path }: Unpacked[number]) => path.includes(UNREADABLE_SIGN)
  const odd = files.filter(isOdd)
  if (odd.length === 0) return files
  const skillFile = files.find(({ path }) => path.split('/').at(-1) === SKILL_FILE_NAME)
  const skillMd = skillFile ? textOf(skillFile.data) : null
  const names = odd.map(({ nameBytes }) => nameBytes)
  const reader = findNameReader(names, skillMd ?? '')
  if (!reader) return files
  return files.map((file) =>
    isOdd(file) ? { ...file, path: zipPath(reader(file.nameBytes)) } : file,
  )
}

/** What systems put beside a person's files. */
function isJunk(path: string): boolean {
  const segments = path.split('/')
  const name = segments.at(-1) ?? ''
  return (
    segments.includes('__MACOSX') ||
    name === '.DS_Store' ||
    name === 'Thumbs.db' ||
    name.startsWith('._')
  )
}

/**
 * The beginning that all paths of the Skill share: "my-skill/", or nothing. Only where no SKILL.md is as near
 * as that, one deeper down counts, as in a repository.
 */
function skillFolder(paths: readonly string[]): string {
  const fileName = (path: string) => path.slice(path.lastIndexOf('/') + 1)
  const folders = paths
    .filter((path) => fileName(path) === SKILL_FILE_NAME)
    .map((path) => path.slice(0, -SKILL_FILE_NAME.length))
  if (folders.length === 0) throw new SkillImportError(missingMessage(paths.map(fileName)))
  if (folders.includes('')) return ''
  // A Skill's own files may hold another SKILL.md.
  const isOwn = (folder: string) => folders.some((it) => it !== folder && folder.startsWith(it))
  const near = folders.filter(isNear)
  const [first, ...others] = near.length > 0 ? near : folders.filter((folder) => !isOwn(folder))
  if (others.length > 0) {
    throw new SkillImportError(
      'This .zip holds more than one Skill. Import them one at a time: zip each Skill on its own.',
    )
  }
  return first
}

/** At the top of the zip, or one folder down. */
function isNear(folder: string): boolean {
  return folder.split('/').length <= 2
}

function missingMessage(fileNames: readonly string[]): string {
  const misnamed = fileNames.find(
    (name) => name !== SKILL_FILE_NAME && name.toLowerCase() === SKILL_FILE_NAME.toLowerCase(),
  )
  return misnamed === undefined
    ? "This .zip has no SKILL.md in it, so it isn't a Skill. A Skill's .zip holds a SKILL.md at the top, or inside one folder."
    : `The file in this .zip is called ‘${misnamed}’. A Skill's file must be named SKILL.md, in capital letters.`
}

/** Null for anything but UTF-8. */
function textOf(data: Uint8Array): string | null {
  try {
    const text = new TextDecoder('utf-8', { fatal: true }).decode(data)
    return text.includes('\0') ? null : text
  } catch {
    return null
  }
}
