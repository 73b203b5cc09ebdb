import type { KitInput, RecoveryKitFile } from '../../../src/shared/schemas/kits.ts'
import type { NotificationItem } from '../../../src/shared/schemas/notifications.ts'
import type { MemberDevice, MemberListSide } from '../../../src/shared/schemas/sharing.ts'
import { standingIn } from '../../../src/ui/sharing/standing.ts'
import {
  chooseList,
  type Hands,
  join,
  makeKit,
  rejoin,
  removeComputer,
  restore,
} from './buttons.ts'
import type { Pc } from './home.ts'
import type { Entry, Look } from './theftTasks.ts'

/** What honest people know without their computers: they talk with each other. */
export type Knowledge = {
  /** Who sits at a computer; null for a thief, or anybody unknown. */
  personAt(pc: Pc | undefined): string | null
  /** Has somebody do something at another computer: their own, or a friend's on the telephone. */
  handsAt(pc: Pc): Hands
  /** Whether a thief has taken a library over for good. */
  isLost(libraryId: string): boolean
  /** Whether another computer of the same person is in a library. */
  hasOtherIn(pc: Pc, libraryId: string): Promise<boolean>
}

/** Does what the bell says, once. Tells whether there was anything to do. */
export async function heedBell(hands: Hands, know: Knowledge): Promise<boolean> {
  const look = await hands.home.look(hands.pc)
  let isDone = false
  for (const notice of look.notices) {
    hands.home.log.push(`${hands.pc} reads: ${notice.message}`)
    if (await heed(hands, know, look, notice)) isDone = true
  }
  return isDone
}

async function heed(hands: Hands, know: Knowledge, look: Look, notice: NotificationItem) {
  const { home, pc } = hands
  const { code, libraryId, data, message } = notice
  const id = libraryId ?? ''
  const deviceId = String(data.key ?? '')
  const me = know.personAt(pc)!
  const entry = look.entries.find(({ library }) => library.id === id)
  const dismiss = () =>
    home.ask(pc, 'POST /libraries/:id/issues/:code/:key/dismiss', { id, code, key: deviceId })
  /** The computer that the notice names, unless somebody honest sits there. */
  const madeByThief = () =>
    entry!.members
      .flatMap(({ devices }) => devices)
      .find((device) => message.includes(device.pc) && !know.personAt(home.pcOf(device.deviceId)))
  switch (code) {
    case 'join-request':
      return answer(hands, know, entry!, deviceId, String(data.detail))
    case 'vouch': {
      if (know.personAt(home.pcOf(deviceId)) !== me) return false
      return home.ask(pc, 'POST /libraries/:id/requests/:deviceId/vouch', { id, deviceId })
    }
    case 'new-kit-elsewhere': {
      // It says that another kit counts from now on.
      const kits = hands.kits.toSorted((a, b) => ageOfKeys(hands, a) - ageOfKeys(hands, b))
      hands.kits.splice(0, kits.length, ...kits)
      const unknown = madeByThief()
      return unknown ? remove(hands, know, entry!, unknown) : dismiss()
    }
    case 'removed':
      if (!know.isLost(id)) return comeBack(hands, know, id)
      return home.ask(pc, 'DELETE /libraries/:id', { id })
    case 'two-lists':
      return choose(hands, know, id)
    case 'doubtful-pc': {
      if (know.personAt(home.pcOf(deviceId)) === me) return dismiss()
      const unknown = own(entry!)?.devices.find((device) => device.deviceId === deviceId)
      return unknown && remove(hands, know, entry!, unknown)
    }
    case 'stranded': {
      const unknown = data.detail === 'new-keys' && madeByThief()
      if (unknown) return remove(hands, know, entry!, unknown)
      return home.ask(pc, 'POST /libraries/:id/resync', { id })
    }
    case 'clone':
    case 'keys-lost':
      await rejoin(hands)
      return true
    case 'replace-keys':
      return makeKit(hands, true)
    case 'lost-pc': {
      const isLost = know.personAt(home.pcOf(deviceId)) !== me
      if (data.detail === 'others' && !isLost) return dismiss()
      if (data.detail === 'replace-keys') return makeKit(hands, true)
      const lost = own(entry!)?.devices.find((device) => device.deviceId === deviceId)
      return lost && remove(hands, know, entry!, lost)
    }
    case 'confirm-kit': {
      const kit = hands.kits[0]
      if (kit && (await home.ask(pc, 'POST /identity/kit-check', {}, { kit }))) return true
      return makeKit(hands)
    }
    case 'identity-reset':
    case 'removal-share':
    case 'request-declined':
    case 'pc-left':
      return dismiss()
  }
  return false
}

/** How many kits were made since the first one for the same keys. */
const ageOfKeys = ({ kits }: Hands, { file }: KitInput) =>
  kits.findLastIndex((kit) => personOf(kit.file) === personOf(file))

const personOf = (file: KitInput['file']) => (file as RecoveryKitFile).personId

const own = ({ members }: Entry) =>
  members.find(({ devices }) => devices.some(({ thisDevice }) => thisDevice))

/** Whoever answers has called, unless one click is enough. */
async function answer(
  hands: Hands,
  know: Knowledge,
  entry: Entry,
  deviceId: string,
  outcome: string,
) {
  const { home, pc } = hands
  const { id } = entry.library
  const me = know.personAt(pc)
  const asking = know.personAt(home.pcOf(deviceId))
  const approve = (options: object) =>
    home.ask(pc, 'POST /libraries/:id/requests/:deviceId/approve', { id, deviceId }, options)
  const isMine = asking === me
  const known = entry.members.find(({ name, removed }) => name === asking && !removed)
  switch (outcome) {
    case 'attach':
    case 'new-kit': {
      const view = await home.ask(pc, 'GET /libraries/:id/requests/:deviceId', { id, deviceId })
      // For another member's one click is enough.
      if (isMine || (view && view.memberId !== own(entry)?.memberId)) return approve({})
      break
    }
    case 'waiting-for-voucher':
      if (isMine) return approve({ asMine: true })
      if (asking) return false
      break
    case 'reset':
    case 'new-member':
      if (isMine || !asking) break
      return approve(
        known ? { resetMember: known.memberId } : { displayName: asking, role: 'editor' },
      )
  }
  return home.ask(pc, 'POST /libraries/:id/requests/:deviceId/decline', { id, deviceId })
}

/** Where only another computer can do it, there: the person's own, or the primary owner's, whom they call. */
export async function remove(
  hands: Hands,
  know: Knowledge,
  { library, members }: Entry,
  { deviceId }: MemberDevice,
) {
  const { home } = hands
  const approving = members.flatMap(({ devices }) => devices).find((device) => device.approving)
  const at = approving && home.pcOf(approving.deviceId)
  if (!at || know.personAt(at) === null) return false
  const there = know.handsAt(at)
  home.goOnline(at)
  await home.sync(at)
  const { entries } = await home.look(at)
  const entry = entries.find((other) => other.library.id === library.id)
  const member = entry?.members.find(({ devices }) =>
    devices.some((device) => device.deviceId === deviceId),
  )
  const device = member?.devices.find((other) => other.deviceId === deviceId)
  if (!device || device.revoked || !standingIn(entry!).isApproving) return false
  const isKnown = (other: string) => know.personAt(home.pcOf(other)) !== null
  return removeComputer(there, library.id, member!, device, isKnown)
}

/** The list that has put out the thief, and none of the owner's other computers. */
async function choose(hands: Hands, know: Knowledge, id: string) {
  const lists = await hands.home.ask(hands.pc, 'GET /libraries/:id/lists', { id })
  if (!lists) return false
  const isHonest = (label: string) => know.personAt(hands.home.pcOfLabel(label)) !== null
  const rank = ({ removed, approvingPc }: MemberListSide) =>
    removed.filter(isHonest).length * 10 -
    removed.length -
    (approvingPc && isHonest(approvingPc) ? 100 : 0)
  const [best] = lists.toSorted((a, b) => rank(a) - rank(b) || (a.id < b.id ? -1 : 1))
  return best && chooseList(hands, id, best.id)
}

/** Where none of the person's other computers is in a library of their own, with the kit; else by asking. */
export async function comeBack(hands: Hands, know: Knowledge, id: string): Promise<boolean> {
  const place = hands.places.find((other) => other.id === id)
  if (!place) return false
  const isLast = !(await know.hasOtherIn(hands.pc, id))
  const options = isLast && place.invite ? { lostEveryPc: true, name: know.personAt(hands.pc) } : {}
  if (isLast) {
    for (const kit of hands.kits) if (await restore(hands, place, kit)) return true
  }
  if (await join(hands, place, options)) return true
  if (!hands.home.refusal?.includes('it needs new keys')) return false
  await leaveOthers(hands, id)
  return (await join(hands, place, options)) !== null
}

/** As the refusal asks for: the person comes back into them afterwards. */
async function leaveOthers({ home, pc }: Hands, id: string) {
  for (const { library } of (await home.look(pc)).entries) {
    const ids = { id: library.id }
    if (library.id === id || !library.location) continue
    if (library.kind === 'team') await home.ask(pc, 'DELETE /libraries/:id', ids)
    else await home.ask(pc, 'POST /libraries/:id/stop-syncing', ids)
  }
}
