import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Random } from '../../support/random.ts'

/** Instead of its bytes, once a file was deleted. */
export const DELETED = Buffer.alloc(0)

/** As which a file arrives. */
const KINDS = ['new', 'new', 'new', 'new', 'old', 'half', 'altered', 'swapped'] as const

export type Carried = [path: string, bytes: Buffer]

/**
 * What cloud programs carry between the computers' copies of shared folders: late, in any order, twice, in an
 * old state, by half, or as a "conflicted copy".
 */
export class CarriedFiles {
  /** Every state that each file has had, by path. */
  readonly #states = new Map<string, Buffer[]>()
  /** What the cloud program of each computer last saw there. */
  readonly #seen: Map<string, Buffer>[]

  constructor(pcs: number) {
    this.#seen = Array.from({ length: pcs }, () => new Map())
  }

  /** Takes what a computer has now. Tells whether it is new. */
  take(pc: number, path: string, bytes: Buffer): boolean {
    if (this.#seen[pc].get(path)?.equals(bytes)) return false
    this.#seen[pc].set(path, bytes)
    const states = this.#states.getOrInsertComputed(path, () => [])
    if (states.at(-1)?.equals(bytes)) return false
    states.push(bytes)
    return true
  }

  /** All that is there now. */
  latest(): Carried[] {
    return [...this.#states].flatMap(([path, states]): Carried[] =>
      states.at(-1) === DELETED ? [] : [[path, states.at(-1)!]],
    )
  }

  /** Its folders are as they were once, and whatever has come since comes again. */
  goBack(pc: number, files: readonly Carried[]) {
    this.#seen[pc] = new Map(files)
  }

  seenBy(pc: number): string[] {
    return [...this.#seen[pc].keys()]
  }

  /** Some of what a computer doesn't have yet, and what is brought of it. */
  some(pc: number, random: Random): { kind: string; file: Carried }[] {
    return [...this.#states].flatMap(([path, states]) => {
      const isNew = !this.#seen[pc].get(path)?.equals(states.at(-1)!)
      if (!random.chance(isNew ? 0.6 : 0.05)) return []
      const latest = states.at(-1)!
      const kind = latest === DELETED ? 'new' : random.pick(KINDS)
      const bytes = {
        new: () => latest,
        old: () => random.pick(states),
        half: () => latest.subarray(0, random.next() * latest.length),
        // Somebody who shares the folder, but not the library, does his worst.
        altered: () => withOtherByte(latest, random),
        swapped: () => random.pick([...this.#states.values()]).at(-1)!,
      }[kind]()
      const target = random.chance(0.05) ? path.replace('.', ' (conflicted copy).') : path
      this.#seen[pc].set(target, bytes)
      return { kind, file: [target, bytes] }
    })
  }

  /** All that a computer doesn't have yet. */
  rest(pc: number): Carried[] {
    return [...this.#states].flatMap(([path, states]): Carried[] => {
      const latest = states.at(-1)!
      if (this.#seen[pc].get(path)?.equals(latest)) return []
      this.#seen[pc].set(path, latest)
      return [[path, latest]]
    })
  }
}

/** Carries the files of one shared folder between the copies of it that lie on this disk. */
export class Cloud {
  /** The copy of each computer. */
  readonly roots: readonly string[]
  readonly #files: CarriedFiles

  constructor(roots: readonly string[]) {
    this.roots = roots
    this.#files = new CarriedFiles(roots.length)
    for (const root of roots) mkdirSync(root, { recursive: true })
  }

  /** Takes what a computer has written and deleted. Tells whether there was anything. */
  upload(pc: number): boolean {
    const files = filesIn(this.roots[pc])
    return [...new Set([...files, ...this.#files.seenBy(pc)])]
      .map((path) => {
        const isThere = files.includes(path)
        const bytes = isThere ? readFileSync(join(this.roots[pc], path)) : DELETED
        return this.#files.take(pc, path, bytes)
      })
      .includes(true)
  }

  /** Brings a computer some of what it doesn't have yet. Gives what was brought. */
  deliver(pc: number, random: Random): string[] {
    return this.#files.some(pc, random).map(({ kind, file }) => {
      this.#put(pc, file)
      return `${kind} ${file[0]}`
    })
  }

  /** Everybody gets everything. */
  deliverAll(pc: number) {
    for (const file of this.#files.rest(pc)) this.#put(pc, file)
  }

  #put(pc: number, [path, bytes]: Carried) {
    const file = join(this.roots[pc], path)
    if (bytes === DELETED) return rmSync(file, { force: true })
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(`${file}.part`, bytes)
    renameSync(`${file}.part`, file)
  }
}

function withOtherByte(bytes: Buffer, random: Random): Buffer {
  const altered = Buffer.from(bytes)
  altered[Math.floor(random.next() * bytes.length)] ^= 1
  return altered
}

function filesIn(root: string): string[] {
  return readdirSync(root, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !entry.parentPath.endsWith('.tmp'))
    .map((entry) => join(entry.parentPath, entry.name).slice(root.length + 1))
    .sort()
}
