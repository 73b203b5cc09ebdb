import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { bringTogether } from '../../../src/main/sync/folder/testCopies.ts'
import type { KitInput } from '../../../src/shared/schemas/kits.ts'
import { Pc } from '../../support/pc.ts'
import { asked, kitOf, type Shared, sync } from './buttons.ts'

export const APPROVE = 'POST /libraries/:id/requests/:deviceId/approve'
export const PERSONAL = 'local'

type Poser = { owner: Pc; posing: Pc; team: Shared; memberId: string }

/**
 * Ana has a desk and a laptop with a library of her own, and a team library that she founded. With both she is
 * also in Bob's, the friend's.
 */
export class Home {
  readonly #folder = mkdtempSync(join(tmpdir(), 'brindlewick-burglary-'))
  readonly pcs: Pc[] = []
  readonly backups = join(this.#folder, 'Backups')
  desk!: Pc
  laptop!: Pc
  friend!: Pc
  own: Shared[] = []
  choir!: Shared
  kit!: KitInput

  async moveIn() {
    ;[this.desk, this.laptop, this.friend] = await Promise.all([
      this.pc('Ana'),
      this.pc('Ana'),
      this.pc('Bob'),
    ])
    const { desk, laptop, friend } = this
    await desk.ask('PATCH /backup', {}, { folder: this.backups, createFolder: true })
    this.kit = kitOf(await desk.ask('GET /identity/pending-kit'))
    await desk.ask('POST /identity/kit-confirmed')
    await desk.ask('POST /backup/now')
    this.own = [await this.#found(desk, PERSONAL), await this.#found(desk, 'Letters')]
    for (const library of this.own) await this.addOwn(laptop, library)

    this.choir = await this.#found(friend, 'Choir')
    await joinAnew(desk, this.choir, friend)
    await this.joinChoir(laptop)
  }

  /**
   * Another friend has a team, and so knows who is in it. Their second computer calls itself Ana there, as if she had
   * lost all of hers, and confirms those that come.
   */
  async meetPoser(): Promise<Poser> {
    const [owner, posing] = [await this.pc('Carl'), await this.pc('Ana')]
    const team = await this.#found(owner, 'Band')
    await joinAnew(this.desk, team, owner)
    const { id } = team
    await posing.ask(
      'POST /libraries/join',
      {},
      { ...asked(team), alreadyMember: true, lostEveryPc: true, name: 'Ana' },
    )
    await owner.notices(id)
    const members = await owner.ask('GET /libraries/:id/members', { id })
    const { memberId } = members.find(({ name }) => name === 'Ana')!
    const deviceId = await posing.deviceId()
    await owner.ask(APPROVE, { id, deviceId }, { resetMember: memberId })
    await sync(posing)
    return { owner, posing, team, memberId }
  }

  /** With one more computer of the person. One that has no keys of theirs needs the word of another. */
  joinChoir(pc: Pc, vouching: Pc | null = null) {
    return joinAgain(pc, this.choir, this.friend, vouching)
  }

  /** Whoever asks for Ana is let in, in good faith. */
  async approveAll() {
    const { friend, choir } = this
    const { id } = choir
    const members = await friend.ask('GET /libraries/:id/members', { id })
    const ana = members.find((member) => member.name === 'Ana')!.memberId
    // An answer may settle the others.
    for (;;) {
      const notices = await friend.notices(id)
      const request = notices.find(({ code }) => code === 'join-request')
      if (!request) return
      const resetMember = request.data.detail === 'reset' ? { resetMember: ana } : {}
      await friend.ask(APPROVE, { id, deviceId: String(request.data.key) }, resetMember)
    }
  }

  async pc(name: string): Promise<Pc> {
    const pc = await Pc.start(name)
    this.pcs.push(pc)
    return pc
  }

  async moveOut() {
    await Promise.all(this.pcs.map((pc) => pc.stop()))
    rmSync(this.#folder, { recursive: true })
  }

  /** What it does stays on it until its cloud folders catch up. */
  async cutOff(pc: Pc) {
    for (const { id, location } of this.own) {
      cpSync(location, awayFrom(location), { recursive: true })
      await pc.ask('POST /libraries/:id/folder', { id }, { location: awayFrom(location) })
    }
  }

  async catchUp(pc: Pc) {
    const libraries = await pc.ask('GET /libraries')
    for (const { id, location } of this.own) {
      bringTogether(awayFrom(location), location)
      if (!libraries.some((library) => library.id === id)) continue
      await pc.ask('POST /libraries/:id/folder', { id }, { location })
    }
  }

  /** To where nobody else is. */
  async moveAway(pc: Pc) {
    this.own = [await this.#found(pc, PERSONAL, 'Anew'), await this.#found(pc, 'New letters')]
  }

  async #found(pc: Pc, name: string, folder = name): Promise<Shared> {
    const id = name === PERSONAL ? name : (await pc.ask('POST /libraries', {}, { name })).id
    const location = join(this.#folder, `Brindlewick - ${folder}`)
    await pc.ask('POST /libraries/:id/connect', { id }, { location, createFolder: true })
    if (id === PERSONAL) return { id, location }
    return { id, location, ...(await pc.ask('GET /libraries/:id/invite', { id })) }
  }

  async addOwn(pc: Pc, library: Shared, kit?: KitInput) {
    const asking = { ...asked(library), alreadyMember: true, ...(kit && { kit }) }
    await pc.ask('POST /libraries/join', {}, asking)
    const request = { id: library.id, deviceId: await pc.deviceId() }
    await this.desk.notices(library.id)
    await this.desk.ask(APPROVE, request, { asMine: true })
    await sync(pc)
  }
}

async function joinAnew(pc: Pc, team: Shared, owner: Pc) {
  await pc.ask('POST /libraries/join', {}, { ...asked(team), alreadyMember: false })
  await owner.notices(team.id)
  const request = { id: team.id, deviceId: await pc.deviceId() }
  await owner.ask(APPROVE, request, { displayName: 'Ana', role: 'editor' })
  await sync(pc)
}

export async function joinAgain(pc: Pc, team: Shared, owner: Pc, vouching: Pc | null) {
  await pc.ask('POST /libraries/join', {}, { ...asked(team), alreadyMember: true })
  const request = { id: team.id, deviceId: await pc.deviceId() }
  if (vouching) await vouching.ask('POST /libraries/:id/requests/:deviceId/vouch', request)
  await owner.notices(team.id)
  await owner.ask(APPROVE, request, {})
  await sync(pc)
}

const awayFrom = (location: string) => `${location} (away)`
