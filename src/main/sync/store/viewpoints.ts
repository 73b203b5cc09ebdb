import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { getLibrary } from '../../storage/libraries.ts'
import { readSetting, writeSetting } from '../../storage/settingRows.ts'
import type { MemberEntry, MemberListRecord } from '../format/records.ts'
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
function findPlaces(): ReadonlyMap<string, Place> {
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
    return place.member.devices.filter((device) => isSurelyTheirs({ ...place, lost }, device))
  })
  return new Set([...known, ...letIn.map(({ deviceId }) => deviceId)])
}

/**
 * The keys and computers that are surely the person's. Libraries of their own tell, as soon as another of their computers
 * is in one. Any other can be made to look like theirs, by whoever owns it or has owned it.
 */
function ownBeside(
  places: ReadonlyMap<string, Place>,
  { chain, device }: Place,
): ReadonlySet<string> {
  const keys = heldPersonIds().union(knownComputers())
  const homes = [...findHomes(places).values()]
  if (homes.length > 0) {
    const listed = homes.flatMap(({ member: { identity, devices } }) => [
      identity.personId,
      ...devices.map(({ deviceId }) => deviceId),
    ])
    // To found one with the keys that are here tells nothing of them.
    const hasJoined = homes.some((home) => home.device.approvedIn > 1)
    const own = hasJoined ? keys.difference(keysFromTeams()) : keys
    return own.union(new Set(listed))
  }
  // Until then whoever let this computer in counts, unless it has keys by which a library knew the person before.
  const isKnown =
    strangers().has(chain[0].libraryId) ||
    [...places.values()].some((place) => knownAs(place).some((personId) => keys.has(personId)))
  return isKnown ? keys : keys.union(waysIn(chain, device))
}

/** By which keys a library knew the person when this computer came in. */
function knownAs({ chain, member, device: { deviceId, approvedIn } }: Place): string[] {
  if (!hasOthers(member)) return []
  const { identity, formerIdentities } = findDevice(chain[approvedIn - 1], deviceId)!.member
  return [identity, ...formerIdentities].map(({ personId }) => personId)
}

/** A computer that makes keys, say for backups, makes a list of the personal library, too, with itself alone. */
const hasOthers = ({ devices }: MemberEntry) => devices.length > 1

/** The libraries of the person's own that another of their computers is in, too, or has been. */
export function findHomes(places = findPlaces()): ReadonlyMap<string, Place> {
  return new Map([...places].filter((entry) => isOwn(entry) && hasOthers(entry[1].member)))
}

/**
 * The personal library, since to join it is the person's own word, and teams that nobody else has ever owned: whoever
 * hands one over may have put others into the person's place. An altered program can have a list say that its team is
 * theirs: so none counts that this computer came into with their keys.
 */
function isOwn([libraryId, { chain, member, device }]: [string, Place]): boolean {
  if (libraryId === PERSONAL_LIBRARY_ID) return true
  const { deviceId, approvedIn } = device
  const cameWithKeys =
    approvedIn > 1 && findDevice(chain[approvedIn - 1], deviceId)!.device.certificate !== null
  const isAlwaysOwn = chain.every(({ primaryOwner }) => primaryOwner === member.memberId)
  return isAlwaysOwn && !cameWithKeys && !strangers().has(chain[0].libraryId)
}

/** What another computer of the person's may not be able to tell: it hears of them together with the keys. */
export function teamsOfOthers(): string[] {
  const teams = [...findPlaces()].filter((entry) => !isOwn(entry))
  return [...strangers(), ...teams.map(([, { chain }]) => chain[0].libraryId)]
}

export function noteTeamsOfOthers(syncIds: readonly string[]) {
  writeSetting(STRANGERS, [...new Set([...strangers(), ...syncIds])])
}

const STRANGERS = 'internal:amongStrangers'

/** Libraries that don't count as the person's own, and where it proves nothing who let this computer in. */
function strangers(): ReadonlySet<string> {
  return new Set((readSetting(STRANGERS) ?? []) as string[])
}

/**
 * The person came as somebody new, or has a shared library of their own here already: an altered program can have a list
 * say that its team is theirs.
 */
export function noteJoined(syncId: string, isNew: boolean) {
  const hasShared = [...findPlaces()].some(
    (entry) =>
      isOwn(entry) &&
      Boolean(getLibrary(entry[0])?.location) &&
      !keysFromTeams().has(entry[1].member.identity.personId),
  )
  const others = [...strangers()].filter((id) => id !== syncId)
  writeSetting(STRANGERS, isNew || hasShared ? [...others, syncId] : others)
}
