/**
 * The files of a shared folder on this computer, where a cloud program carries them to and fro.
 * Whoever else can write to the folder can put anything there, so nothing ever goes through a link.
 */

import { randomBytes } from 'node:crypto'
import {
  type FileHandle,
  lstat,
  mkdir,
  open,
  readdir,
  readFile,
  rename,
  rm,
  stat,
  unlink,
} from 'node:fs/promises'
import { join } from 'node:path'
import { compareCodeUnits } from '../../../shared/compareCodeUnits.ts'
import { giveFreeName, isHousekeepingFile, removeEmptyFolder } from '../../ownFolders.ts'
import { TMP_DIR } from '../format/layout.ts'
import { type FolderLocation, type FolderProbe, type ListedFile, LocationError } from '../host.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { Turns } from './turns.ts'

/** What a read ends with while the cloud hasn't brought a file down, or another program holds it. */
const NOT_AVAILABLE_CODES: readonly unknown[] = [
  'EIO',
  'EBUSY',
  'ETIMEDOUT',
  'EAGAIN',
  'ECANCELED',
  'UNKNOWN',
  'EACCES',
  'EPERM',
]

/**
 * A full drive and a used-up quota are reported alike.
 */
const NO_SPACE_CODES: readonly unknown[] = ['ENOSPC', 'EDQUOT']

/**
 * Ten minutes, or 600,000 ms. The first listing after that looks at every file again, so a change
 * that nobody reported is found then.
 */
const REST_MS = 10 * 60 * 1000

/**
 * Each operation on the disk runs as one turn of #turns. The private methods run inside such a
 * turn and mustn't take one themselves: they would wait for the very turn that waits for them.
 */
export class SharedFolder implements FolderLocation {
  readonly root: string
  readonly #turns = new Turns()
  readonly #restMs: number
  /** The files as they were last looked at, which takes far longer than to read their names. */
  readonly #looked = new Map<string, ListedFile>()
  /**
   * Zero has always passed, so the first listing starts the first rest.
   */
  #restUntil = 0

  constructor(root: string, { restMs = REST_MS } = {}) {
    this.root = root
    this.#restMs = restMs
  }

  /**
   * Null means that something changed but not what, so every file has to be looked at again.
   */
  noteChange(path: string | null) {
    if (path === null) this.#looked.clear()
    else this.#looked.delete(path)
  }

  /**
   * `mayRest` is asked about each file known from an earlier listing; true lists it as it was
   * then. Without it, all are looked at. A listing is whole or fails: the caller never gets a part
   * of it.
   */
  list(prefix: string, mayRest: MayRest = () => false): Promise<ListedFile[]> {
    return this.#turns.take(async () => {
      if (performance.now() >= this.#restUntil) {
        this.#looked.clear()
        this.#restUntil = performance.now() + this.#restMs
      }
      const files: ListedFile[] = []
      // 'record/' and 'record' are the same folder. The root is '', which partsOf would refuse, so
      // it gets no parts.
      const folder = prefix.replace(/\/$/, '')
      const parts = folder === '' ? [] : partsOf(folder)
      try {
        if (await this.#holdsFolder(parts)) await this.#listInto(files, folder, mayRest)
        // Asked last, because a root that vanishes during the listing looks just like folders
        // without files.
        await this.#assertRoot()
      } catch {
        throw new LocationError('io', `Can’t list ${join(this.root, folder)}`)
      }
      return files.sort((a, b) => compareCodeUnits(a.path, b.path))
    })
  }

  read(path: string, maxBytes: number): Promise<Uint8Array> {
    return this.#turns.take(async () => {
      const parts = partsOf(path)
      try {
        // Without its last part, the path names the folders on the way; the file itself is checked
        // below.
        if (!(await this.#holdsFolder(parts.slice(0, -1)))) throw notFound(path)
        const file = join(this.root, ...parts)
        // lstat doesn't follow a link, so a link is no file here and counts as not found.
        const found = await lstat(file)
        // Nor a pipe: reading one never ends.
        if (!found.isFile()) throw notFound(path)
        // Decided by the size alone, before anything is loaded into memory.
        if (found.size > maxBytes) throw new LocationError('too-large', `${path} is too large`)
        return await readFile(file)
      } catch (error) {
        const problem = readError(error, path)
        // That a file is missing means something only while the root is there. Otherwise this
        // throws 'io' in place of 'not-found'.
        if (problem.code === 'not-found') await this.#assertRoot()
        throw problem
      }
    })
  }

  /**
   * The bytes go into a draft under a random name, which takes the real name only when it is
   * complete and flushed. So whoever reads the file meets the old contents or the new, not half of
   * them. 'create' leaves a file that is already there as it is and ends with 'exists'.
   */
  write(path: string, bytes: Uint8Array, mode: 'create' | 'replace'): Promise<void> {
    return this.#turns.take(async () => {
      const parts = partsOf(path)
      const file = join(this.root, ...parts)
      const draft = join(this.root, TMP_DIR, `${randomBytes(8).toString('hex')}.tmp`)
      let isWritten = true
      try {
        await this.#makeFolder(parts.slice(0, -1))
        await this.#makeFolder([TMP_DIR])
        await writeFlushed(draft, bytes)
        // A file can't be renamed onto a folder, so whatever is neither file nor link has to make
        // way first.
        await freeName(file)
        if (mode === 'replace') await rename(draft, file)
        else isWritten = await giveFreeName(draft, file)
      } catch (error) {
        const isFull = NO_SPACE_CODES.includes(codeOf(error))
        throw new LocationError(isFull ? 'full' : 'io', `Can’t write ${path}`)
      } finally {
        // Also after a failure, since the file may have changed all the same.
        this.noteChange(path)
        // After a rename there is nothing left to delete, which `force` accepts. Failing to tidy
        // up mustn't hide how the write itself ended.
        await rm(draft, { force: true }).catch(() => {})
      }
      // Thrown out here because the catch above would turn it into 'io'.
      if (!isWritten) throw new LocationError('exists', `${path} exists`)
    })
  }

  /**
   * What isn't there counts as removed. unlink takes away a link, not what it points to.
   */
  remove(path: string): Promise<void> {
    return this.#turns.take(async () => {
      try {
        const parts = partsOf(path)
        if (await this.#holdsFolder(parts.slice(0, -1))) await unlink(join(this.root, ...parts))
      } catch (error) {
        if (codeOf(error) !== 'ENOENT') throw new LocationError('io', `Can’t remove ${path}`)
      }
    })
  }

  /**
   * A folder that is missing, is reached through a link or can't be looked at is skipped, but an
   * unsafe path ends the call.
   */
  removeEmptyFolders(folders: readonly string[]): Promise<void> {
    return this.#turns.take(async () => {
      for (const folder of folders) {
        const parts = partsOf(folder)
        const isHere = await this.#holdsFolder(parts).catch(() => false)
        if (isHere) await removeEmptyTree(join(this.root, ...parts))
      }
    })
  }

  /**
   * Doesn't reject: if the root can't be looked at or the turn hangs, the answer is `unreachable`.
   */
  probe(): Promise<FolderProbe> {
    const unreachable = {
      ok: false,
      writable: false,
      message: SYNC_MESSAGES.folderUnreachable,
    } as const
    const probe = async (): Promise<FolderProbe> => {
      if (!(await stat(this.root)).isDirectory()) {
        return { ok: false, writable: false, message: 'The library folder isn’t a folder.' }
      }
      // The error comes back as a value; thrown, it would make a folder that can only be read seem
      // unreachable.
      const problem = await this.#tryWriting()
      if (problem === null) return { ok: true, writable: true }
      const isFull = NO_SPACE_CODES.includes(codeOf(problem))
      const message = isFull ? SYNC_MESSAGES.folderFull : SYNC_MESSAGES.folderReadOnly
      return { ok: true, writable: false, isFull, message }
    }
    return this.#turns.take(probe).catch(() => unreachable)
  }

  /** Gives what stands in the way; null for nothing. */
  async #tryWriting(): Promise<unknown> {
    const file = join(this.root, TMP_DIR, `probe-${randomBytes(6).toString('hex')}`)
    try {
      await this.#makeFolder([TMP_DIR])
      await (await open(file, 'wx')).close()
      await unlink(file)
      return null
    } catch (error) {
      return error
    }
  }

  async #listInto(files: ListedFile[], folder: string, mayRest: MayRest) {
    const path = join(this.root, folder)
    const names = await readdir(path).catch((error): string[] => {
      if (isGone(error)) return [] // a folder may go at any time
      throw error
    })
    for (const name of names) {
      const layoutPath = folder === '' ? name : `${folder}/${name}`
      const looked = this.#looked.get(layoutPath)
      // Only files get into #looked, so folders are entered every time and new files in them are
      // found.
      if (looked && mayRest(looked)) {
        files.push(looked)
        continue
      }
      const found = await lstat(join(path, name)).catch(() => null)
      // Ten thousand files of a slow drive take minutes.
      this.#turns.comesForward()
      // A link is neither folder nor file to lstat, so it is neither entered nor listed.
      if (found?.isDirectory()) await this.#listInto(files, layoutPath, mayRest)
      if (!found?.isFile() || isHousekeepingFile(name)) continue
      const { size, mtimeMs: modifiedAt, ctimeMs: changedAt } = found
      // A file of 4 bytes changed at 1700.9 ms gets '1700:4'.
      const tag = `${Math.floor(modifiedAt)}:${size}`
      const file = { path: layoutPath, size, modifiedAt, changedAt, tag }
      this.#looked.set(layoutPath, file)
      files.push(file)
    }
  }

  /** Asked wherever something isn't there: once the root has gone, everything would seem to be deleted. */
  async #assertRoot() {
    // stat follows links, so the root itself may be one; the rule against them holds for what is
    // below it.
    const isThere = await stat(this.root).then(
      (found) => found.isDirectory(),
      () => false,
    )
    if (!isThere) throw new LocationError('io', SYNC_MESSAGES.folderUnreachable)
  }

  /** Whether a folder is there, and no link on the way to it. */
  async #holdsFolder(parts: readonly string[]): Promise<boolean> {
    // For ['pages', 'b'] this looks at pages, then at pages/b. No parts stand for the root, and
    // the answer is true without a look.
    for (const depth of parts.keys()) {
      try {
        const found = await lstat(join(this.root, ...parts.slice(0, depth + 1)))
        if (!found.isDirectory()) return false
      } catch (error) {
        if (isGone(error)) return false
        throw error
      }
    }
    return true
  }

  /** Never the root: that would hide that the folder has moved. */
  async #makeFolder(parts: readonly string[]) {
    // One level at a time, not with `recursive`: mkdir then fails if the root is gone, and each
    // level is checked before anything is made in it.
    for (const depth of parts.keys()) {
      const path = join(this.root, ...parts.slice(0, depth + 1))
      const make = () =>
        mkdir(path).catch((error) => {
          if (codeOf(error) !== 'EEXIST') throw error
        })
      await make()
      // EEXIST doesn't tell what has the name. A plain file is moved aside and the folder made; a
      // link stays and ends in the error below.
      if ((await lstat(path)).isFile()) {
        await moveAside(path)
        await make()
      }
      if (!(await lstat(path)).isDirectory()) throw new Error(`${path} is no folder.`)
    }
  }
}

type MayRest = (file: ListedFile) => boolean

/** Refuses a path that could lead out of the folder. */
function partsOf(path: string): string[] {
  // 'a//b' gives 'a', '' and 'b' and is refused for the empty part, as are '/a', 'a/' and ''.
  const parts = path.split('/')
  const isSafe =
    !path.includes('\\') &&
    !/^[a-z]:/i.test(path) &&
    parts.every((part) => part !== '' && part !== '.' && part !== '..')
  if (!isSafe) throw new LocationError('io', `Unsafe path: ${path}`)
  return parts
}

async function freeName(file: string) {
  const found = await lstat(file).catch(() => null)
  if (found && !found.isFile() && !found.isSymbolicLink()) await moveAside(file)
}

/** Anybody could keep a computer from writing by what has the name of one of its files or folders. */
async function moveAside(path: string) {
  // Nothing is deleted: 'pages' might become 'pages.1f2e3d4c'.
  await rename(path, `${path}.${randomBytes(4).toString('hex')}`)
}

/**
 * Flushed before the caller renames it, or a crash could leave the final name on a file without
 * its contents. 'wx' fails if the path exists already.
 */
async function writeFlushed(path: string, bytes: Uint8Array) {
  const file: FileHandle = await open(path, 'wx')
  try {
    await file.writeFile(bytes)
    await file.sync()
  } finally {
    await file.close()
  }
}

/**
 * Works from the inside out, since a folder may be empty only once those in it have gone. Links
 * aren't entered.
 */
async function removeEmptyTree(path: string) {
  for (const name of await readdir(path).catch(() => [])) {
    const inner = join(path, name)
    const found = await lstat(inner).catch(() => null)
    if (found?.isDirectory()) await removeEmptyTree(inner)
  }
  await removeEmptyFolder(path)
}

/**
 * Errors that already have their meaning pass unchanged, such as 'too-large'.
 */
function readError(error: unknown, path: string): LocationError {
  if (error instanceof LocationError) return error
  const code = codeOf(error)
  if (code === 'ENOENT') return notFound(path)
  return NOT_AVAILABLE_CODES.includes(code)
    ? new LocationError('not-available', `${path} isn’t available yet`)
    : new LocationError('io', `Can’t read ${path}`)
}

function notFound(path: string): LocationError {
  return new LocationError('not-found', `${path} isn’t there`)
}

/**
 * ENOTDIR comes when a file has taken the place of a folder on the way.
 */
function isGone(error: unknown): boolean {
  return codeOf(error) === 'ENOENT' || codeOf(error) === 'ENOTDIR'
}

function codeOf(error: unknown): unknown {
  return (error as NodeJS.ErrnoException).code
}
