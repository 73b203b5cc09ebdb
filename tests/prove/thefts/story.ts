import assert from 'node:assert/strict'
import type { KitInput } from '../../../src/shared/schemas/kits.ts'
import { Random } from '../../support/random.ts'
import { comeBack, heedBell, type Knowledge, remove } from './advice.ts'
import {
  buttonsOf,
  type Hands,
  join,
  makeKit,
  PERSONAL,
  type Place,
  restore,
  takeRole,
} from './buttons.ts'
import { folderOf, type Home, type Kept, PCS, type Pc } from './home.ts'
import type { Entry } from './theftTasks.ts'

const HOUR = 3600_000
const MOST_ROUNDS = 25

/** What happens next; with a seed of its own, so that the others may be left out. */
export type Step = {
  does:
    | 'press'
    | 'heed'
    | 'sync'
    | 'offline'
    | 'online'
    | 'rest'
    | 'set clock'
    | 'put back'
    | 'let in'
  pc: Pc
  seed: number
  /** After the owner has noticed. */
  isLate: boolean
}

/** Where a story begins: who has what, and which computers are in each library. */
export type Scene = {
  kept: Kept
  places: readonly Place[]
  kits: Readonly<Record<Person, readonly KitInput[]>>
  members: Readonly<Record<string, readonly Pc[]>>
}

export type Person = 'Ana' | 'Bob'

const OWNER = 'Ana'

/**
 * Null where nothing is stolen. With the friend's computer, a thief has the team that it owns, or the friend is one:
 * `pose` says how a second computer of theirs takes the owner's place there, by a sound program or an altered one.
 */
export type Loot = { pc: Pc; hasKit: boolean; pose?: 'sound' | 'altered' } | null

/** What honest people don't press unasked: it takes something from others, or is for somebody without computers. */
const HARMFUL = /^(remove member|delete|hand ownership|change role|join|restore|bell)/

/** What people do with their computers, and a thief with a stolen one. */
export class Story implements Knowledge {
  readonly #home: Home
  readonly #loot: Loot
  readonly #scene: Omit<Scene, 'kept'> & { kept?: Kept }
  readonly #kits: Record<Person | 'thief', KitInput[]>
  /** What the thief had taken before the owner noticed. */
  readonly #lost = new Set<string>()
  /** Where the owner's own library lies: elsewhere, once they had to begin anew. */
  #personal: Place
  /** The thief had put the owner out before they noticed. */
  hasBegunAnew = false

  constructor(home: Home, scene: Omit<Scene, 'kept'>, loot: Loot) {
    const { kits, places } = scene
    this.#home = home
    this.#scene = scene
    this.#loot = loot
    this.#kits = { Ana: [...kits.Ana], Bob: [...kits.Bob], thief: [] }
    if (loot?.hasKit) this.#kits.thief = this.#kits.Ana.splice(0)
    if (loot?.pose) this.#kits.thief = this.#kits.Bob.splice(0)
    this.#personal = places.find(({ id }) => id === PERSONAL)!
  }

  personAt(pc: Pc | undefined): Person | null {
    if (!pc || pc === 'new' || pc === this.#loot?.pc) return null
    return pc === 'friend' ? 'Bob' : 'Ana'
  }

  handsAt(pc: Pc): Hands {
    const person = this.personAt(pc)
    const places = this.#scene.places.map((place) =>
      person === OWNER && place.id === PERSONAL ? this.#personal : place,
    )
    return { home: this.#home, pc, kits: this.#kits[person ?? 'thief'], places }
  }

  isLost(libraryId: string): boolean {
    return this.#lost.has(libraryId)
  }

  async hasOtherIn(pc: Pc, libraryId: string): Promise<boolean> {
    for (const other of PCS) {
      if (other === pc || this.personAt(other) !== this.personAt(pc)) continue
      if ((await this.#entry(other, libraryId))?.sync?.member) return true
    }
    return false
  }

  async take({ does, pc, seed }: Step) {
    const home = this.#home
    const random = new Random(seed)
    const late = random.chance(0.3) ? random : null
    home.now += Math.floor(random.next() * HOUR)
    if (does === 'rest') return this.rest()
    if (does === 'offline') return home.goOffline(pc)
    if (does === 'put back') return home.putBack(pc, this.#scene.kept!)
    if (does === 'set clock') return home.setClock(pc, random.pick([-30, -1, 1]) * 24 * HOUR)
    if (does === 'online') home.goOnline(pc)
    await home.sync(pc, late)
    if (does === 'heed') await heedBell(this.handsAt(pc), this)
    if (does === 'press') await this.#press(pc, seed)
    if (does === 'let in') await this.#letIn()
    if (does !== 'sync') await home.sync(pc, late)
  }

  async #press(pc: Pc, seed: number) {
    const look = await this.#home.look(pc)
    const buttons = buttonsOf(this.handsAt(pc), look)
    const person = this.personAt(pc)
    const isPutOut = look.notices.some(({ code }) => code === 'removed')
    const isFair = (name: string) => {
      const removed = PCS.find((other) => name.startsWith(`remove ${other}`))
      if (removed && this.personAt(removed) !== person) return false
      // Its keys are spent, and new ones would say that a thief has put it out.
      return !HARMFUL.test(name) && !(isPutOut && name.includes('kit'))
    }
    const names = Object.keys(buttons).filter((name) => !person || isFair(name))
    const name = pickNamed(names, seed)
    if (!name) return
    this.#home.log.push(`${pc} presses “${name}”`)
    await buttons[name]()
  }

  /** The friend's second computer asks for the owner's place in the friend's team, and gets it. */
  async pose() {
    const home = this.#home
    const choir = this.#choir()
    const asking = { lostEveryPc: true, name: OWNER }
    await join(this.handsAt('new'), choir, asking)
    await home.sync('friend')
    const { id } = choir
    const member = (await this.#entry('friend', id))!.members.find(({ name }) => name === OWNER)!
    const { memberId } = member
    if (this.#loot!.pose === 'altered') await home.resetQuietly('friend', id, 'new', memberId)
    else {
      const { deviceId } = await home.look('new')
      const ids = { id, deviceId }
      await home.ask('friend', 'POST /libraries/:id/requests/:deviceId/approve', ids, {
        resetMember: memberId,
      })
    }
    await home.sync('new')
  }

  /** Whoever asks to come into the friend's team. The second computer says that they are its own. */
  async #letIn() {
    const home = this.#home
    const { id } = this.#choir()
    for (const pc of ['new', 'friend'] as const) {
      const { notices } = await home.look(pc)
      for (const { code, data, libraryId } of notices) {
        const ids = { id, deviceId: String(data.key) }
        if (libraryId !== id) continue
        if (code === 'vouch') {
          await home.ask(pc, 'POST /libraries/:id/requests/:deviceId/vouch', ids)
        } else if (code === 'join-request') {
          await home.ask(pc, 'POST /libraries/:id/requests/:deviceId/approve', ids, {})
        }
      }
      await home.sync(pc)
      await home.sync('friend')
    }
  }

  #choir(): Place {
    return this.#scene.places.find(({ folder }) => folder === 'Choir')!
  }

  /** The owner does as the guide says. */
  async lockOut(isAgain = false): Promise<void> {
    const home = this.#home
    home.log.push('--- the owner notices')
    if (this.#loot!.pose) {
      // By then the friend is no friend any more, and is put out of the owner's team.
      this.#lost.add(this.#choir().id)
      return
    }
    let [at] = this.#ownPcs()
    let isPutOut = false
    // On whichever the thief hasn't put out.
    for (const pc of this.#ownPcs()) {
      home.goOnline(pc)
      for (let look = 0; look < 2; look++) await home.sync(pc)
      isPutOut = (await home.look(pc)).notices.some(
        ({ code, libraryId }) => code === 'removed' && libraryId === PERSONAL,
      )
      if (isPutOut) continue
      at = pc
      break
    }
    const own = (await home.look(at)).entries.filter((entry) => entry.sync?.primary)
    // It may have left the personal one.
    const entry = own.find((other) => this.#stolenIn(other))
    const id = entry?.library.id
    const approving = entry && this.personAt(this.#approvingPc(entry))
    const hasRole = !id || approving === OWNER || (await this.#takeRole(at, id))
    const isOut = own.length === 0 || isPutOut || !hasRole
    if (isOut) this.hasBegunAnew = true
    for (const { id } of this.#scene.places) {
      if (!(await this.#entry(at, id))?.sync?.member) this.#lost.add(id)
    }
    if (isOut) await this.#beginAnew()
    else if (!id) await makeKit(this.handsAt(at), true)
    else if (!(await this.#removeStolen(at, id))) {
      // It has left that library, or went with its role.
      assert.ok(!isAgain, 'the stolen computer can’t be removed')
      return this.lockOut(true)
    }
    // Nothing tells others of a computer that was removed nowhere.
    if (isOut || !id) for (const place of this.#scene.places) await this.#removeStolen(at, place.id)
  }

  async #removeStolen(at: Pc, libraryId: string) {
    const entry = await this.#entry(at, libraryId)
    const stolen = entry?.sync?.member && this.#stolenIn(entry)
    return stolen && remove(this.handsAt(at), this, entry, stolen)
  }

  #stolenIn({ members }: Entry) {
    return members
      .flatMap(({ devices }) => devices)
      .find(({ deviceId, revoked }) => !revoked && this.#home.pcOf(deviceId) === this.#loot!.pc)
  }

  async #takeRole(pc: Pc, id: string): Promise<boolean> {
    const hands = this.handsAt(pc)
    for (const kit of [...hands.kits]) if (await takeRole(hands, id, kit)) return true
    // "Your kit is gone as well?"
    const kit = await makeKit(hands, true)
    return kit !== null && (await takeRole(hands, id, hands.kits[0])) !== null
  }

  /** Stops syncing, has new keys, and syncs into a new folder. */
  async #beginAnew() {
    const home = this.#home
    home.log.push('--- the way out')
    // Those of her teams are the thief's now.
    for (const pc of this.#ownPcs()) {
      home.goOnline(pc)
      for (const id of this.#lost) {
        const isTeam = id !== PERSONAL && (await this.#entry(pc, id))
        if (isTeam) await home.ask(pc, 'DELETE /libraries/:id', { id })
      }
    }
    const [first, ...others] = this.#ownPcs().filter((pc) =>
      this.#scene.members[PERSONAL].includes(pc),
    )
    await home.ask(first, 'POST /libraries/:id/stop-syncing', { id: PERSONAL })
    await makeKit(this.handsAt(first), true)
    const location = folderOf('Personal anew')
    await home.ask(first, 'POST /libraries/:id/connect', { id: PERSONAL }, { location })
    this.#personal = { id: PERSONAL, folder: 'Personal anew' }
    this.#lost.delete(PERSONAL)
    await home.sync(first)
    for (const pc of others) {
      home.goOnline(pc)
      await home.sync(pc)
      await home.ask(pc, 'POST /libraries/:id/stop-syncing', { id: PERSONAL })
      await join(this.handsAt(pc), this.#personal)
    }
  }

  #ownPcs(): Pc[] {
    return PCS.filter((pc) => this.personAt(pc) === OWNER)
  }

  #approvingPc({ members }: Entry): Pc | undefined {
    const approving = members.flatMap(({ devices }) => devices).find((device) => device.approving)
    return approving && this.#home.pcOf(approving.deviceId)
  }

  async #entry(pc: Pc, libraryId: string): Promise<Entry | undefined> {
    const { entries } = await this.#home.look(pc)
    return entries.find(({ library }) => library.id === libraryId)
  }

  /** Everybody is online, and does what they are told to until there is nothing left. */
  async rest() {
    const home = this.#home
    home.log.push('--- rest')
    for (const pc of PCS) home.goOnline(pc)
    for (let round = 1, quiet = 0; quiet < 2; round++) {
      assert.ok(round < MOST_ROUNDS, 'it never comes to rest')
      quiet++
      home.now += HOUR
      for (const pc of PCS) {
        if (await home.sync(pc)) quiet = 0
        if (!this.personAt(pc)) continue
        if (await heedBell(this.handsAt(pc), this)) quiet = 0
        else if (await this.#mindPlaces(pc)) quiet = 0
      }
    }
  }

  /** Whoever isn't where they belong comes back, and somebody approves in each library. */
  async #mindPlaces(pc: Pc): Promise<boolean> {
    for (const { id } of this.#placesOf(pc)) {
      const entry = await this.#entry(pc, id)
      const sync = entry?.sync
      if (!sync?.member) {
        if (!sync?.waitingForApproval && (await comeBack(this.handsAt(pc), this, id))) return true
      } else if (sync.primary && !sync.approving) {
        const approving = this.#approvingPc(entry!)
        const isThere =
          approving &&
          this.personAt(approving) &&
          (await this.#entry(approving, id))?.sync?.approving
        if (!isThere && (await this.#takeRole(pc, id))) return true
      } else if (sync.approving && (await this.#removeStranger(pc, entry!))) return true
    }
    return false
  }

  /** Somebody whom the thief has let in. */
  async #removeStranger(pc: Pc, { library: { id }, members }: Entry) {
    const stranger = members.find(
      ({ removed, devices }) =>
        !removed && devices.every(({ deviceId }) => !this.personAt(this.#home.pcOf(deviceId))),
    )
    const ids = stranger && { id, memberId: stranger.memberId }
    return ids && this.#home.ask(pc, 'POST /libraries/:id/members/:memberId/remove', ids)
  }

  /** The libraries that somebody still has to have on a computer. */
  #placesOf(pc: Pc): Place[] {
    return this.handsAt(pc).places.filter(
      ({ id }) => this.#scene.members[id].includes(pc) && !this.#lost.has(id),
    )
  }

  #ownPlacesOf(pc: Pc): Place[] {
    return this.#placesOf(pc).filter(({ folder }) => folder !== 'Choir')
  }

  async check() {
    const home = this.#home
    home.log.push('--- in the end')
    if (this.#loot?.pose) await this.#tryKits()
    const secrets = new Map<string, string>()
    const heads = new Map<string, number>()
    for (const pc of PCS) {
      if (!this.personAt(pc)) continue
      for (const { id, folder } of this.#placesOf(pc)) {
        const entry = await this.#entry(pc, id)
        assert.ok(entry?.sync?.member, `${pc} is out of ${folder}`)
        const { headVersion } = entry.sync
        assert.equal(heads.getOrInsert(id, headVersion), headVersion, `${folder} has two lists`)
        for (const { devices, keysRetired } of entry.members) {
          assert.equal(keysRetired, false, `keys are spent in ${folder}`)
          for (const { deviceId, revoked } of devices) {
            assert.ok(revoked || this.personAt(home.pcOf(deviceId)), `the thief is in ${folder}`)
          }
        }
        if (entry.library.role === 'reader') continue
        const text = `secret of ${pc} in ${folder}`
        await home.write(pc, id, text)
        secrets.set(text, id)
      }
    }
    for (let round = 0; round < 2; round++) for (const pc of PCS) await home.sync(pc)
    for (const pc of PCS) {
      const read = await home.texts(pc)
      const places = this.personAt(pc) ? this.#placesOf(pc).map(({ id }) => id) : []
      for (const [text, id] of secrets) {
        if (places.includes(id)) assert.ok(read.includes(text), `${pc} doesn’t get the ${text}`)
        else assert.ok(!read.includes(text), `${pc} reads the ${text}`)
      }
    }
    await this.#checkKit()
  }

  /** The thief's own kits open nothing of the owner's. */
  async #tryKits() {
    const home = this.#home
    const [at] = this.#ownPcs()
    for (const pc of ['new', 'friend'] as const) await makeKit(this.handsAt(pc))
    await home.replace('new')
    await home.sync('new')
    for (const place of this.#ownPlacesOf(at)) {
      for (const kit of this.#kits.thief) {
        const answer = await restore(this.handsAt('new'), place, kit)
        assert.ok(!answer, `the thief’s kit opens ${place.folder}`)
      }
    }
  }

  /** On a new computer, the kit that was saved last opens all that is the owner's. */
  async #checkKit() {
    const home = this.#home
    const [at] = this.#ownPcs()
    const hands = this.handsAt(at)
    const own = this.#ownPlacesOf(at)
    // One that was made where only the friend's team is may be for that alone.
    const { members, places } = this.#scene
    const isAnyAway = this.#ownPcs().some((pc) => !members[places[0].id].includes(pc))
    const kits = this.#loot?.pose && isAnyAway ? hands.kits : hands.kits.slice(0, 1)
    await home.replace('new')
    await home.sync('new')
    for (const place of own) {
      let answer: Awaited<ReturnType<typeof restore>> = null
      for (const kit of kits) answer ??= await restore({ ...hands, pc: 'new' }, place, kit)
      assert.ok(answer?.approved, `the owner’s kit doesn’t open ${place.folder}`)
    }
    await home.sync(at)
    await home.sync('new')
    const read = await home.texts('new')
    for (const { folder } of own) assert.ok(read.includes(`secret of ${at} in ${folder}`))
  }
}

/** The same one for as long as it is there, whatever else there is. */
function pickNamed(names: readonly string[], seed: number): string | undefined {
  const rank = (name: string) => {
    let sum = seed
    for (const letter of name) sum = (Math.imul(sum, 31) + letter.charCodeAt(0)) | 0
    return new Random(sum).next()
  }
  return names.toSorted((a, b) => rank(a) - rank(b))[0]
}
