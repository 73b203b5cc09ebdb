import { cpSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ApiAnswers, ApiRoute } from '../../../src/shared/apiAnswers.ts'
import { approvalCode } from '../../../src/shared/approvalCode.ts'
import { Computer } from '../../support/computer.ts'
import type { Random } from '../../support/random.ts'
import { type Carried, CarriedFiles, DELETED } from '../sync/cloud.ts'
import type { Written } from './memoryFolders.ts'
import type { Look } from './theftTasks.ts'

const TASKS = new URL('./theftTasks.ts', import.meta.url)
const BEGIN = Date.parse('2031-01-01T00:00:00.000Z')
const SECOND = 1000

export const PCS = ['desk', 'laptop', 'office', 'friend', 'new'] as const
export type Pc = (typeof PCS)[number]

type Tasks = typeof import('./theftTasks.ts')

/** How everything was at a moment. */
export type Kept = { disks: string; files: readonly Carried[]; asked: number }

/** Where all computers have the shared folder of a library. */
export const folderOf = (name: string) => `/cloud/${name}`

/** The computers of a story, the cloud between them, and a way back to where it began. */
export class Home {
  readonly log: string[] = []
  now = BEGIN
  /** Why the last thing that was asked for wasn't done. */
  refusal: string | undefined
  /** Of libraries, by their ids. */
  readonly names = new Map<string, string>()
  readonly #folder = mkdtempSync(join(tmpdir(), 'brindlewick-theft-'))
  readonly #computers = PCS.map(() => new Computer<Tasks>(TASKS))
  /** Whose each id is and was. */
  readonly #devices = new Map<string, Pc>()
  readonly #disks = new Map<Pc, string>()
  readonly #offline = new Set<Pc>()
  /** What was written without the internet. */
  readonly #unsent = new Map<Pc, Written[]>()
  /** How often each computer has looked in vain since it last had anything to do. */
  readonly #quiet = new Map<Pc, number>()
  /** What the screens show, until something happens on that computer. */
  readonly #looks = new Map<Pc, Look>()
  #cloud = new CarriedFiles(PCS.length)
  #disksMade = 0
  /** So many things were asked of computers since the beginning. */
  #asked = 0

  async end() {
    await Promise.all(this.#computers.map((computer) => computer.stop()))
    rmSync(this.#folder, { recursive: true })
  }

  /** Everything is as it was when it was kept; without that there are new computers. */
  async goTo(kept: Kept | null) {
    this.log.length = 0
    this.now = BEGIN
    this.#asked = kept?.asked ?? 0
    for (const state of [this.#offline, this.#unsent, this.#quiet]) state.clear()
    this.#cloud = new CarriedFiles(PCS.length)
    for (const pc of PCS) {
      for (const [path, bytes] of kept?.files ?? []) this.#cloud.take(PCS.indexOf(pc), path, bytes)
      await this.#switchOn(pc, kept)
    }
  }

  async keep(): Promise<Kept> {
    for (const pc of PCS) await this.sync(pc)
    const disks = join(this.#folder, `kept ${++this.#disksMade}`)
    for (const pc of PCS) {
      await this.#run(pc, 'close')
      cpSync(this.#disks.get(pc)!, join(disks, pc), { recursive: true })
    }
    const kept = { disks, files: this.#cloud.latest(), asked: this.#asked }
    await this.goTo(kept)
    return kept
  }

  /** With an empty disk. */
  async replace(pc: Pc) {
    this.#cloud.goBack(PCS.indexOf(pc), [])
    await this.#switchOn(pc, null)
  }

  /** Its disk and its folders are as they were, and it is offline. */
  async putBack(pc: Pc, kept: Kept) {
    this.goOffline(pc)
    this.log.push(`${pc} is as it was at first`)
    this.#unsent.delete(pc)
    this.#cloud.goBack(PCS.indexOf(pc), kept.files)
    await this.#switchOn(pc, kept)
  }

  async #switchOn(pc: Pc, kept: Kept | null) {
    const before = this.#disks.get(pc)
    // Another place each time: keys are remembered by where they lie.
    const disk = join(this.#folder, `${++this.#disksMade}`)
    if (kept) cpSync(join(kept.disks, pc), disk, { recursive: true })
    else mkdirSync(disk)
    this.#disks.set(pc, disk)
    this.#quiet.delete(pc)
    this.#computers[PCS.indexOf(pc)].clockAhead = 0
    await this.#run(pc, 'open', disk, this.#seed(pc), kept?.files ?? [])
    await this.look(pc)
    if (before) rmSync(before, { recursive: true })
  }

  async ask<Route extends ApiRoute>(
    pc: Pc,
    route: Route,
    ids: Record<string, string> = {},
    body?: object,
  ): Promise<ApiAnswers[Route] | null> {
    this.now += SECOND
    const asked = await this.#run(pc, 'ask', this.#seed(pc), route, ids, body)
    const { answer, refusal, written, deviceId } = asked
    this.#devices.set(deviceId, pc)
    this.#upload(pc, written)
    this.#quiet.delete(pc)
    this.refusal = refusal
    const shown = JSON.stringify({ ...ids, ...body }, (key, value) => {
      if (key === 'kit') return value.file.personId.slice(0, 6)
      if (key === 'invite') return undefined
      return this.#devices.get(value) ?? this.names.get(value) ?? value
    })
    this.log.push(`${pc}: ${route} ${shown}${refusal ? ` – ${refusal}` : ''}`)
    return refusal === undefined ? ((answer ?? true) as ApiAnswers[Route]) : null
  }

  async look(pc: Pc): Promise<Look> {
    const look = this.#looks.get(pc) ?? (await this.#run(pc, 'look'))
    this.#looks.set(pc, look)
    this.#devices.set(look.deviceId, pc)
    return look
  }

  /**
   * Lets the cloud and the program do what they do by themselves; `late`: by chance, only some of it. Tells
   * whether there was anything to do.
   */
  async sync(pc: Pc, late: Random | null = null): Promise<boolean> {
    const brought = this.#offline.has(pc) ? [] : this.#broughtTo(PCS.indexOf(pc), late)
    if (brought.length > 0) this.#quiet.delete(pc)
    const quiet = this.#quiet.get(pc) ?? 0
    // After one look, a library may have told another something.
    if (quiet === 2) return false
    this.now += SECOND
    const hasWritten = this.#upload(pc, await this.#run(pc, 'sync', this.#seed(pc), brought))
    this.#quiet.set(pc, hasWritten ? 0 : quiet + 1)
    return true
  }

  #broughtTo(index: number, late: Random | null): Written[] {
    const files = late
      ? this.#cloud.some(index, late).map(({ file }) => file)
      : this.#cloud.rest(index)
    return files.map(([path, bytes]) => [path, bytes === DELETED ? null : bytes])
  }

  /** Tells whether that is anything new for the others. */
  #upload(pc: Pc, written: readonly Written[]): boolean {
    const unsent = this.#unsent.getOrInsertComputed(pc, () => [])
    unsent.push(...written)
    if (this.#offline.has(pc)) return false
    return unsent
      .splice(0)
      .map(([path, bytes]) =>
        this.#cloud.take(PCS.indexOf(pc), path, bytes ? Buffer.from(bytes.buffer) : DELETED),
      )
      .includes(true)
  }

  goOffline(pc: Pc) {
    this.log.push(`${pc} is offline`)
    this.#offline.add(pc)
  }

  goOnline(pc: Pc) {
    if (!this.#offline.delete(pc)) return
    this.log.push(`${pc} is online`)
    this.#upload(pc, [])
  }

  setClock(pc: Pc, ahead: number) {
    this.log.push(`${pc} has its clock ahead by ${ahead} ms`)
    this.#computers[PCS.indexOf(pc)].clockAhead = ahead
  }

  /** With an altered program on the computer that approves. */
  async resetQuietly(pc: Pc, libraryId: string, asking: Pc, memberId: string) {
    this.log.push(`${pc} gives ${asking} a member’s place, and takes out nobody`)
    const { deviceId } = await this.look(asking)
    const seed = this.#seed(pc)
    this.#upload(pc, await this.#run(pc, 'resetQuietly', seed, libraryId, deviceId, memberId))
    this.#quiet.delete(pc)
  }

  write(pc: Pc, libraryId: string, text: string) {
    this.#quiet.delete(pc)
    return this.#run(pc, 'write', libraryId, text)
  }

  texts(pc: Pc): Promise<string[]> {
    return this.#run(pc, 'texts')
  }

  /** Undefined for a computer that nobody here has ever had. */
  pcOf(deviceId: string): Pc | undefined {
    return this.#devices.get(deviceId)
  }

  pcOfLabel(label: string): Pc | undefined {
    const deviceId = [...this.#devices.keys()].find((id) =>
      label.startsWith(approvalCode(id).slice(0, 4)),
    )
    return this.#devices.get(deviceId ?? '')
  }

  #run<Name extends keyof Tasks & string>(pc: Pc, name: Name, ...args: Parameters<Tasks[Name]>) {
    this.#looks.delete(pc)
    return this.#computers[PCS.indexOf(pc)].run(this.now, name, ...args)
  }

  /** No two computers may come to the same keys. */
  #seed(pc: Pc): number {
    return ++this.#asked * PCS.length + PCS.indexOf(pc)
  }
}
