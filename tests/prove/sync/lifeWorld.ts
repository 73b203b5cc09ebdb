import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { KitInput, RecoveryKit } from '../../../src/shared/schemas/kits.ts'
import { Computer, SwitchedOff } from '../../support/computer.ts'
import { Random } from '../../support/random.ts'
import { Cloud } from './cloud.ts'
import type { Flows, Standing } from './lifeTasks.ts'
import type { Trouble } from './trouble.ts'

export type Pc = Computer<typeof import('./lifeTasks.ts')>

const TASKS = new URL('./lifeTasks.ts', import.meta.url)
const BEGIN = Date.parse('2031-01-01T00:00:00.000Z')

type Backup = { disk: string; location: string | null | undefined; texts: readonly string[] }

export function newPcs(count: number): Pc[] {
  return Array.from({ length: count }, () => new Computer(TASKS))
}

/** The computers of a life with their disks, the clouds between them, and the kits in the drawers. */
export class LifeWorld {
  readonly log: string[] = []
  now = BEGIN
  /** Whether folders fail and computers go off. */
  isTroubled = false
  /** Why the last thing that was asked for wasn't done. */
  refusal: string | undefined
  /** Whether the last thing that was done reached the cloud. */
  hasUploaded = false
  /** What was written on each disk that is still there. */
  readonly texts: readonly Set<string>[]
  /** Whose each computer is. */
  readonly owners: readonly string[]
  readonly #pcs: readonly Pc[]
  readonly #folder = mkdtempSync(join(tmpdir(), 'brindlewick-cloud-'))
  /** The newest is where the library lies now. */
  readonly #clouds: Cloud[] = []
  readonly #disks: string[] = []
  readonly #oldDisks: string[] = []
  readonly #backups = new Map<number, Backup>()
  /** All kits that each person has saved, the last one first. */
  readonly #kits: ReadonlyMap<string, RecoveryKit[]>
  /** Whose each computer is and was, by the ids it has had. */
  readonly #devices = new Map<string, string>()

  constructor(pcs: readonly Pc[], owners: readonly string[]) {
    this.#pcs = pcs
    this.owners = owners
    this.texts = owners.map(() => new Set())
    this.#kits = new Map(owners.map((owner) => [owner, []]))
  }

  end() {
    for (const path of [this.#folder, ...this.#disks, ...this.#oldDisks]) {
      rmSync(path, { recursive: true })
    }
  }

  async newDisk(pc: number, seed: number) {
    this.#pcs[pc].clockAhead = 0
    this.#putIn(pc, await this.run(pc, 'begin', this.owners[pc], this.#ownSeed(pc, seed)))
    this.texts[pc].clear()
    this.log.push(`${pc} has an empty disk`)
  }

  /** Both go on as if they were the same computer. */
  async copyDisk(pc: number, from: number, libraryId: string, seed: number) {
    const standing = await this.standing(from, libraryId)
    const cloud = this.#cloudAt(standing?.location, from)
    cloud.deliverAll(pc)
    const disk = this.#disks[from]
    this.#putIn(pc, await this.run(pc, 'copy', disk, cloud.roots[pc], this.#ownSeed(pc, seed)))
    this.texts[pc].clear()
    for (const text of this.texts[from]) this.texts[pc].add(text)
    this.log.push(`${pc} has a copy of the disk of ${from}`)
  }

  /** The first time its disk is backed up, the next time it goes back to that. */
  async turnToBackup(pc: number, libraryId: string, seed: number) {
    const backup = this.#backups.get(pc)
    const disk = backup?.disk ?? this.#disks[pc]
    const location = backup ? backup.location : (await this.standing(pc, libraryId))?.location
    const { roots } = this.#cloudAt(location, pc)
    this.#putIn(pc, await this.run(pc, 'copy', disk, roots[pc], this.#ownSeed(pc, seed)))
    if (backup) {
      this.#backups.delete(pc)
      this.texts[pc].clear()
      for (const text of backup.texts) this.texts[pc].add(text)
    } else this.#backups.set(pc, { disk, location, texts: [...this.texts[pc]] })
    this.log.push(`${pc} ${backup ? 'goes back to its backup' : 'has a backup'}`)
  }

  /** Gives null for what was refused, and where the computer went off. */
  async flow<Name extends keyof Flows>(
    pc: number,
    seed: number,
    name: Name,
    ...args: Parameters<Flows[Name]>
  ): Promise<Awaited<ReturnType<Flows[Name]>> | null> {
    const trouble = this.isTroubled ? troubleOf(new Random(seed)) : {}
    const shown = JSON.stringify(args, (key, value) => (key === 'file' ? value.personId : value))
    const outcome = await this.#try(pc, this.#ownSeed(pc, seed), name, args, trouble)
    this.refusal = outcome.refusal
    this.log.push(
      `${pc} ${name} ${shown} ${JSON.stringify(trouble)}${outcome.refusal ? `: ${outcome.refusal}` : ''}`,
    )
    this.hasUploaded = this.#clouds.map((cloud) => cloud.upload(pc)).includes(true)
    const deviceId = await this.run(pc, 'deviceId')
    if (deviceId) this.#devices.set(deviceId, this.owners[pc])
    if (outcome.refusal) return null
    return (outcome.answer ?? true) as Awaited<ReturnType<Flows[Name]>>
  }

  run<Name extends keyof typeof import('./lifeTasks.ts') & string>(
    pc: number,
    name: Name,
    ...args: Parameters<typeof import('./lifeTasks.ts')[Name]>
  ) {
    return this.#pcs[pc].run(this.now, name, ...args)
  }

  standing(pc: number, libraryId: string): Promise<Standing | null> {
    return this.run(pc, 'standing', libraryId)
  }

  ownerOf(deviceId: string): string | undefined {
    return this.#devices.get(deviceId)
  }

  async collectKit(pc: number) {
    const kit = await this.run(pc, 'kit')
    if (kit) await this.saveKit(pc, kit)
  }

  async saveKit(pc: number, kit: RecoveryKit) {
    this.#kits.get(this.owners[pc])!.unshift(kit)
    await this.run(pc, 'confirmRecoveryKit')
  }

  hasKit(pc: number, personId: string | null): boolean {
    return this.#kits.get(this.owners[pc])!.some(({ file }) => file.personId === personId)
  }

  /** Somebody with several kits tries one after another. */
  async withKit<Answer>(pc: number, use: (kit: KitInput) => Promise<Answer>) {
    for (const { file, code } of this.#kits.get(this.owners[pc])!) {
      const answer = await use({ file, code })
      if (answer) return answer
    }
    return null
  }

  /** Where the library lies now, as each computer has it. */
  get roots(): readonly string[] {
    return this.#clouds.at(-1)!.roots
  }

  /** Another cloud, where the library lies from now on if `move` carries it there. */
  async toNewCloud(pc: number, libraryId: string, move: (root: string) => Promise<unknown>) {
    const place = join(this.#folder, `${this.#clouds.length}`)
    const cloud = new Cloud(this.owners.map((_, index) => join(place, `${index}`)))
    this.#clouds.push(cloud)
    await move(cloud.roots[pc])
    const standing = await this.standing(pc, libraryId)
    if (standing?.location === cloud.roots[pc]) cloud.upload(pc)
    else this.#clouds.pop()
  }

  async deliver(pc: number, libraryId: string, random: Random) {
    const standing = await this.standing(pc, libraryId)
    const files = this.#cloudAt(standing?.location, pc).deliver(pc, random)
    this.log.push(`${pc} gets ${files}`)
  }

  deliverAll(pc: number) {
    this.#clouds.at(-1)!.deliverAll(pc)
  }

  async #try(
    pc: number,
    seed: number,
    name: keyof Flows,
    args: readonly unknown[],
    trouble: Trouble,
  ): Promise<{ answer?: unknown; refusal?: string }> {
    try {
      return await this.run(pc, 'flow', seed, name, args, trouble)
    } catch (error) {
      if (!(error instanceof SwitchedOff)) throw error
      await this.run(pc, 'reopen', this.#disks[pc], seed)
      return { refusal: 'It went off.' }
    }
  }

  /** No two computers may come to the same keys. */
  #ownSeed(pc: number, seed: number): number {
    return seed * this.owners.length + pc
  }

  #putIn(pc: number, disk: string) {
    if (this.#disks[pc]) this.#oldDisks.push(this.#disks[pc])
    this.#disks[pc] = disk
  }

  #cloudAt(location: string | null | undefined, pc: number): Cloud {
    return this.#clouds.find(({ roots }) => roots[pc] === location) ?? this.#clouds.at(-1)!
  }
}

function troubleOf(random: Random): Trouble {
  if (random.chance(0.15)) return { failsAfter: Math.floor(random.next() * 12) }
  if (random.chance(0.2)) return { withholds: random.next() }
  if (random.chance(0.9)) return {}
  return { goesOffAfter: Math.floor(random.next() ** 2 * 60) }
}
