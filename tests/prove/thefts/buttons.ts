/*
 * Turns what a computer's screens show into actions that can be pressed by name, and holds the
 * steps behind them. A Look goes into buttonsOf, which joins the buttons for notices, kits and
 * places with those that manage makes for each library; nothing is sent until a button is called.
 * The kits array in Hands is shared state: making a kit or joining puts new ones at its front, and
 * restoring, rejoining and taking over the approving role draw on it.
 */
import type { KitInput, RecoveryKit } from '../../../src/shared/schemas/kits.ts'
import type { LibraryMember, MemberDevice } from '../../../src/shared/schemas/sharing.ts'
import { standingIn } from '../../../src/ui/sharing/standing.ts'
import { folderOf, type Home, type Pc } from './home.ts'
import type { Entry, Look } from './theftTasks.ts'

export const PERSONAL = 'local'

/** A library as somebody finds it who isn't in it yet; the personal one has no invite. */
export type Place = { id: string; folder: string; invite?: string }

/** Somebody at a computer, with what they have at hand: the kits that they saved, the last one first. */
export type Hands = { home: Home; pc: Pc; kits: KitInput[]; places: readonly Place[] }

/** What can be pressed, by its name. */
type Buttons = Record<string, () => Promise<unknown>>

/** All that the screens offer about sharing. */
export function buttonsOf(hands: Hands, { entries, notices, hasKeys }: Look): Buttons {
  const { home, pc, kits, places } = hands
  const buttons: Buttons = {}
  // Names carry the library's id, so the buttons of several libraries fit in one record. Only
  // "replace keys" has none; where two libraries offer it, one entry remains, which does the same.
  for (const entry of entries) Object.assign(buttons, manage(hands, entry))
  for (const [index, notice] of notices.entries()) {
    const { code, libraryId, data, actions } = notice
    const id = libraryId ?? ''
    const deviceId = String(data.key ?? '')
    for (const { intent } of actions) {
      // The index keeps two notices with the same code and library apart; without it the later one
      // would overwrite the earlier one's button.
      const name = `bell ${code} ${intent} ${id} ${index}`
      if (intent === 'review-request') {
        buttons[`${name} approve`] = () =>
          home.ask(
            pc,
            'POST /libraries/:id/requests/:deviceId/approve',
            { id, deviceId },
            approval(data.detail),
          )
        buttons[`${name} decline`] = () =>
          home.ask(pc, 'POST /libraries/:id/requests/:deviceId/decline', { id, deviceId })
      } else if (intent === 'review-vouch') {
        buttons[name] = () =>
          home.ask(pc, 'POST /libraries/:id/requests/:deviceId/vouch', { id, deviceId })
      } else if (intent === 'resync') {
        buttons[name] = () => home.ask(pc, 'POST /libraries/:id/resync', { id })
      } else if (intent === 'choose-list') {
        buttons[name] = async () => {
          const lists = await home.ask(pc, 'GET /libraries/:id/lists', { id })
          const other = lists?.find(({ isFollowed }) => !isFollowed)
          if (other) await chooseList(hands, id, other.id)
        }
      } else if (intent === 'rejoin') buttons[name] = () => rejoin(hands)
    }
  }
  if (hasKeys) {
    buttons['make another kit'] = () => makeKit(hands)
    buttons['my kit was stolen'] = () => makeKit(hands, true)
  }
  for (const place of places) {
    const { id } = place
    const entry = entries.find(({ library }) => library.id === id)
    // Whoever is in already gets no way in. An entry alone isn't enough for that: its sync must
    // name a member, or, for the personal library, merely exist.
    if (entry?.sync?.member || (id === PERSONAL && entry?.sync)) continue
    buttons[`join ${id}`] = () => join(hands, place)
    if (place.invite) {
      buttons[`join ${id} anew`] = () => join(hands, place, { alreadyMember: false, name: 'Ana' })
      buttons[`join ${id} after losing all`] = () => join(hands, place, { lostEveryPc: true })
    }
    // Each button holds the kit itself, not its index. Once a new kit is put at the front, "kit 0"
    // of a fresh look is another one, while older buttons still send theirs.
    for (const [index, kit] of kits.entries()) {
      buttons[`restore ${id} with kit ${index}`] = () => restore(hands, place, kit)
    }
  }
  return buttons
}

/**
 * Any detail other than these two is approved with an empty body.
 */
const approval = (detail: unknown) =>
  detail === 'waiting-for-voucher'
    ? { asMine: true }
    : detail === 'new-member'
      ? { displayName: 'Somebody', role: 'editor' }
      : {}

/** What the dialog of one library offers. */
function manage(hands: Hands, entry: Entry): Buttons {
  const { home, pc, kits } = hands
  const { library, sync, members } = entry
  const { id } = library
  const { syncing, isPrimary, isApproving, elsewhere } = standingIn(entry)
  const isTeam = library.kind === 'team'
  const buttons: Buttons = {}
  if (!syncing) return buttons
  // Without a member in the sync nobody counts as active: the kit and member buttons fall away,
  // but the library can still be stopped or taken off below.
  const active = sync?.member ? members.filter(({ removed }) => !removed) : []
  if (elsewhere && active.length > 0) {
    for (const [index, kit] of kits.entries()) {
      buttons[`approve in ${id} with kit ${index}`] = () => takeRole(hands, id, kit)
    }
  }
  for (const member of active) {
    const { memberId, role, primary, keysRetired, devices } = member
    const isMe = devices.some(({ thisDevice }) => thisDevice)
    for (const device of devices) {
      const { deviceId, revoked, thisDevice, approving } = device
      const of = `${home.pcOf(deviceId)} in ${id}`
      if (revoked) continue
      if (isApproving && !thisDevice) {
        buttons[`remove ${of}`] = () => removeComputer(hands, id, member, device)
      }
      if (isApproving && primary && !approving) {
        buttons[`hand over to ${of}`] = () =>
          home.ask(pc, 'POST /libraries/:id/approving-pc', { id }, { deviceId })
      }
    }
    if (keysRetired && isMe) buttons['replace keys'] = () => makeKit(hands, true)
    // What follows is for a team's approving computer, and leaves the primary member out, who
    // can't be given another role or removed here.
    if (!isTeam || !isApproving || primary) continue
    const of = `${memberId} in ${id}`
    const ids = { id, memberId }
    // An owner becomes a reader; any other role, an editor's too, becomes owner.
    buttons[`change role of ${of}`] = () =>
      home.ask(pc, 'PATCH /libraries/:id/members/:memberId', ids, {
        role: role === 'owner' ? 'reader' : 'owner',
      })
    buttons[`remove member ${of}`] = () =>
      home.ask(pc, 'POST /libraries/:id/members/:memberId/remove', ids)
    if (role === 'owner') {
      buttons[`hand ownership to ${of}`] = () =>
        home.ask(pc, 'POST /libraries/:id/members/:memberId/transfer', ids)
    }
  }
  if (!isTeam)
    buttons[`stop syncing ${id}`] = () => home.ask(pc, 'POST /libraries/:id/stop-syncing', { id })
  else buttons[`take off ${id}`] = () => home.ask(pc, 'DELETE /libraries/:id', { id })
  if (isTeam && isPrimary && isApproving) {
    buttons[`delete ${id} for everyone`] = () =>
      home.ask(pc, 'POST /libraries/:id/delete-for-everyone', { id })
  }
  return buttons
}

/** Another kit, or one for new keys. */
export async function makeKit(hands: Hands, newIdentity = false) {
  const kit = await hands.home.ask(hands.pc, 'POST /identity/kit', {}, { newIdentity })
  if (kit) await saveKit(hands, kit)
  return kit
}

export async function saveKit({ home, pc, kits }: Hands, { file, code }: RecoveryKit) {
  // The newest kit has to come first, since rejoin tries them in this order. It is kept before the
  // confirmation is sent, so it stays whatever the answer.
  kits.unshift({ file, code })
  await home.ask(pc, 'POST /identity/kit-confirmed')
}

/**
 * As "Remove and replace keys" does. `isKnown` answers for the computers that the dialog asks about, since this one
 * may have let them in.
 */
export async function removeComputer(
  hands: Hands,
  id: string,
  { devices }: LibraryMember,
  { deviceId }: MemberDevice,
  isKnown: (deviceId: string) => boolean = () => false,
) {
  const { home, pc } = hands
  const ids = { id, deviceId }
  const along = await home.ask(pc, 'GET /libraries/:id/devices/:deviceId/vouched', ids)
  if (!along) return null
  const isOwn = devices.some(({ thisDevice }) => thisDevice)
  // With A to remove and B and C doubtful, of which B is known, A and C are revoked and B is
  // reported as known. Where isKnown is left out, as in manage, all doubtful ones are revoked too.
  const asked = along.doubtful.map((doubtful) => doubtful.deviceId)
  const known = asked.filter(isKnown)
  const deviceIds = [deviceId, ...asked.filter((other) => !known.includes(other))]
  const done = await home.ask(
    pc,
    'POST /libraries/:id/devices/revoke',
    { id },
    { deviceIds, known },
  )
  // New keys follow only once the revocation has gone through, and only if the computer belonged
  // to the same member as this one.
  if (done && isOwn) await makeKit(hands, true)
  return done
}

export const chooseList = ({ home, pc }: Hands, id: string, list: string) =>
  home.ask(pc, 'POST /libraries/:id/lists/:list/choose', { id, list })

export const takeRole = ({ home, pc }: Hands, id: string, kit: KitInput) =>
  home.ask(pc, 'POST /libraries/:id/approving-pc/kit', { id }, { kit })

export const restore = ({ home, pc }: Hands, { folder, invite }: Place, kit: KitInput) =>
  home.ask(pc, 'POST /libraries/restore', {}, { location: folderOf(folder), invite, kit })

export async function join(hands: Hands, { folder, invite }: Place, options = {}) {
  const { home, pc } = hands
  const location = folderOf(folder)
  // Spread last, so that a caller's options win: "anew" turns alreadyMember to false this way.
  const asked = { location, invite, alreadyMember: true, ...options }
  const answer = await home.ask(pc, 'POST /libraries/join', {}, asked)
  const kit = answer && (await home.ask(pc, 'GET /identity/pending-kit'))
  if (kit) await saveKit(hands, kit)
  return answer
}

/** The approving computer asks for the kit. */
export async function rejoin({ home, pc, kits }: Hands) {
  // Tries without a kit first, then with each one until a request is accepted: with two kits,
  // three requests at most. If none is, it ends without telling the caller.
  for (const body of [{}, ...kits.map((kit) => ({ kit }))]) {
    if (await home.ask(pc, 'POST /identity/rejoin', {}, body)) return
  }
}
