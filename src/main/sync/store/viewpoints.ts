import { readSetting, writeSetting } from '../../storage/settingRows.ts'
import type { MemberListRecord } from '../format/records.ts'
import { deviceIsActive, findDevice, type ListedDevice } from '../members/record.ts'
import { isOwnLibrary, isSurelyTheirs, type Viewpoint, waysIn } from '../members/sharedKeys.ts'
import { heldDeviceId } from './deviceKeys.ts'
import { knownComputers } from './knownComputers.ts'
import { lostComputers } from './lostComputers.ts'
import { keysFromTeams } from './newKeys.ts'
import { heldPersonId, heldPersonIds } from './personKeys.ts'
import { loadChain } from './records.ts'
import { listSyncRows } from './syncRow.ts'

type Place = ListedDevice & { chain: readonly MemberListRecord[] }

/** How this computer sees its person's others in a library. */
export function viewpoint(chain: readonly MemberListRecord[], me: ListedDevice): Viewpoint {
  const lost = lostComputers()
  const places = findPlaces()
  const place = { chain, ...me }
  return { ...place, lost, known: knownAtHome(places, lost), own: ownBeside(places, place) }
}

/** The same for each library that it is in, by their ids. */
export function viewpoints(lost = lostComputers()): Map<string, Viewpoint> {
  const places = findPlaces()
  const known = knownAtHome(places, lost)
  return new Map(
    [...places].map(([libraryId, place]) => {
      return [libraryId, { ...place, lost, known, own: ownBeside(places, place) }]
    }),
  )
}

/** The libraries that this computer is in. */
function findPlaces(): Map<string, Place> {
  const own = heldDeviceId()
  const found = new Map<string, Place>()
  for (const { library_id: libraryId } of listSyncRows()) {
    const chain = loadChain(libraryId)
    const me = own && chain.length > 0 ? findDevice(chain.at(-1)!, own) : null
    if (me && deviceIsActive(me.member, me.device)) found.set(libraryId, { chain, ...me })
  }
  return found
}

/** Those that the person has let into a library of their own, or has said to be theirs. */
function knownAtHome(
  places: ReadonlyMap<string, Place>,
  lost: ReadonlySet<string>,
): ReadonlySet<string> {
  const known = knownComputers()
  const letIn = [...places.values()].filter(isOwnLibrary).flatMap((place) => {
    const home = { ...place, lost, known, own: null }
    return place.member.devices.filter((device) => isSurelyTheirs(home, device))
  })
  return new Set([...known, ...letIn.map(({ deviceId }) => deviceId)])
}

/**
 * What the person's own libraries say of them; null for those. Where there is none, the keys tell that this computer
 * has had, and by whom it came in if it had none by then.
 */
function ownBeside(places: ReadonlyMap<string, Place>, place: Place): ReadonlySet<string> | null {
  if (isTheirs(place)) return null
  const homes = [...places.values()].filter(isTheirs)
  const keys = heldPersonIds()
  if (homes.length === 0) {
    const hadKeys = joinedAs(place) !== 'without keys'
    return hadKeys ? keys : keys.union(waysIn(place.chain, place.device))
  }
  const listed = homes.flatMap(({ member: { identity, devices } }) => [
    identity.personId,
    ...devices.map(({ deviceId }) => deviceId),
  ])
  return keys.difference(keysFromTeams()).union(new Set(listed))
}

const JOINED = 'internal:joinedAs'

/** As somebody new, or as one whom the library knows: on a computer that has the person's keys, or hasn't. */
type Joining = 'new' | 'with keys' | 'without keys'

export function noteJoined(syncId: string, isNew: boolean) {
  const known = heldPersonId() ? 'with keys' : 'without keys'
  writeSetting(JOINED, { ...readJoined(), [syncId]: isNew ? 'new' : known })
}

const readJoined = () => (readSetting(JOINED) ?? {}) as Record<string, Joining>

/** Earlier versions didn't note it. */
const joinedAs = ({ chain }: Place) => readJoined()[chain[0].libraryId] ?? 'without keys'

/**
 * Not what somebody else has ever owned: they may have taken the person's place in it before they handed it over. Nor
 * what the person came to as somebody new, though an altered program may say that it is theirs.
 */
function isTheirs(place: Place): boolean {
  const { chain, member } = place
  const isAlways = chain.every(({ primaryOwner }) => primaryOwner === member.memberId)
  return isAlways && joinedAs(place) !== 'new'
}
