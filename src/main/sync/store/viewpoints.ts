import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { getLibrary } from '../../storage/libraries.ts'
import { readSetting, writeSetting } from '../../storage/settingRows.ts'
import type { DeviceEntry, MemberListRecord } from '../format/records.ts'
import { deviceIsActive, findDevice, type ListedDevice } from '../members/record.ts'
import { isOwnLibrary, isSurelyTheirs, type Viewpoint, waysIn } from '../members/sharedKeys.ts'
import { heldDeviceId } from './deviceKeys.ts'
import { knownComputers } from './knownComputers.ts'
import { lostComputers } from './lostComputers.ts'
import { keysFromTeams } from './newKeys.ts'
import { heldPersonIds } from './personKeys.ts'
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
 * What else tells the person's keys and computers from others. Null for the personal library: to join it is the person's
 * own word. Any other one can be made to look like theirs, by whoever owns it or has owned it.
 */
function ownBeside(places: ReadonlyMap<string, Place>, { chain, device }: Place) {
  const home = places.get(PERSONAL_LIBRARY_ID)
  const { libraryId } = chain[0]
  if (home?.chain[0].libraryId === libraryId) return null
  const keys = heldPersonIds()
  if (!hasOthers(home)) {
    const strangers = amongStrangers()
    if (!strangers.has(libraryId)) return keys.union(waysIn(chain, device))
    const own = [...places.values()].filter(
      (place) => isAlwaysOwn(place) && !strangers.has(place.chain[0].libraryId),
    )
    return keys.union(new Set(own.flatMap(({ member }) => idsOf(member.devices))))
  }
  const { identity, formerIdentities, devices } = home.member
  const listed = [
    ...[identity, ...formerIdentities].map(({ personId }) => personId),
    ...idsOf(devices),
  ]
  return keys.difference(keysFromTeams()).union(new Set(listed))
}

const idsOf = (devices: readonly DeviceEntry[]) => devices.map(({ deviceId }) => deviceId)

/** Whoever else has owned it may have put others into the person's place. */
function isAlwaysOwn({ chain, member }: Place): boolean {
  return chain.every(({ primaryOwner }) => primaryOwner === member.memberId)
}

/** Whether the personal library can tell. Computers make keys, and so a list of it, also where it isn't synced. */
export const hasHome = () => hasOthers(findPlaces().get(PERSONAL_LIBRARY_ID))

function hasOthers(place: Place | undefined): place is Place {
  return place !== undefined && place.member.devices.length > 1
}

const STRANGERS = 'internal:amongStrangers'

/** Libraries in which it proves nothing who let this computer in. */
function amongStrangers(): ReadonlySet<string> {
  return new Set((readSetting(STRANGERS) ?? []) as string[])
}

/** The person came as somebody new, or with keys in use: for a folder of their own, or on their other computers. */
export function noteJoined(syncId: string, isNew: boolean) {
  const keys = heldPersonIds()
  const areInUse = [...findPlaces()].some(([libraryId, place]) => {
    const isOwnFolder = isOwnLibrary(place) && Boolean(getLibrary(libraryId)?.location)
    return (isOwnFolder || hasOthers(place)) && keys.has(place.member.identity.personId)
  })
  const others = [...amongStrangers()].filter((id) => id !== syncId)
  writeSetting(STRANGERS, isNew || areInUse ? [...others, syncId] : others)
}
