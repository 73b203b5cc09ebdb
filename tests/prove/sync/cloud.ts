import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Random } from '../../support/random.ts'

const DELETED = Buffer.alloc(0)

/** As which a file arrives. */
const KINDS = ['new', 'new', 'new', 'new', 'old', 'half', 'altered', 'swapped'] as const

/**
 * Carries the files of one shared folder between the computers' copies of it, as cloud programs do:
 * late, in any order, twice, in an old state, by half, or as a "conflicted copy".
 */
export class Cloud {
  /** The copy of each computer. */
  readonly roots: readonly string[]
  /** Every state that each file has had, by path; empty once it was deleted. */
  readonly #states = new Map<string, Buffer[]>()
  /** What the cloud program of each computer last saw there. */
  readonly #seen: Map<string, Buffer>[]

  constructor(roots: readonly string[]) {
    this.roots = roots
    this.#seen = roots.map(() => new Map())
    for (const root of roots) mkdirSync(root, { recursive: true })
  }

  /** Takes what a computer has written and deleted. Tells whether there was anything. */
  upload(pc: number): boolean {
    let isNew = false
    const files = filesIn(this.roots[pc])
    for (const path of new Set([...files, ...this.#seen[pc].keys()])) {
      const isThere = files.includes(path)
      const bytes = isThere ? readFileSync(join(this.roots[pc], path)) : DELETED
      if (this.#seen[pc].get(path)?.equals(bytes)) continue
      this.#seen[pc].set(path, bytes)
      const states = this.#states.getOrInsertComputed(path, () => [])
      if (states.at(-1)?.equals(bytes)) continue
      states.push(bytes)
      isNew = true
    }
    return isNew
  }

  /** Brings a computer some of what it doesn't have yet. Gives what was brought. */
  deliver(pc: number, random: Random): string[] {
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
      this.#put(pc, target, bytes)
      return `${kind} ${target}`
    })
  }

  /** Everybody gets everything. */
  deliverAll(pc: number) {
    for (const [path, states] of this.#states) {
      if (!this.#seen[pc].get(path)?.equals(states.at(-1)!)) this.#put(pc, path, states.at(-1)!)
    }
  }

  #put(pc: number, path: string, bytes: Buffer) {
    const file = join(this.roots[pc], path)
    this.#seen[pc].set(path, bytes)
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
