/** What people press on their computers when something was stolen, and thieves on those. */

import assert from 'node:assert/strict'
import type { KitInput, RecoveryKit } from '../../../src/shared/schemas/kits.ts'
import type { Pc } from '../../support/pc.ts'

/** An invite is for a team library. */
export type Shared = { id: string; location: string; invite?: string }

export const asked = ({ location, invite }: Shared) => ({ location, ...(invite && { invite }) })
export const kitOf = ({ file, code }: RecoveryKit): KitInput => ({ file, code })
export const sync = (pc: Pc) => pc.ask('POST /sync/now')

export const kitMadeOn = async (pc: Pc) => kitOf(await pc.ask('POST /identity/kit'))

export const takeOver = (pc: Pc, { id }: Shared, kit: KitInput) =>
  pc.ask('POST /libraries/:id/approving-pc/kit', { id }, { kit })

export async function newKeys(pc: Pc): Promise<KitInput> {
  return kitOf(await pc.ask('POST /identity/kit', {}, { newIdentity: true }))
}

/** As "Remove and replace keys" does. `thieves`: computers that the person doesn't know, and is asked about. */
export async function remove(
  pc: Pc,
  { id }: Shared,
  stolen: Pc,
  thieves: Pc[] = [],
): Promise<KitInput> {
  const removed = { id, deviceId: await stolen.deviceId() }
  const along = await pc.ask('GET /libraries/:id/devices/:deviceId/vouched', removed)
  const unknown = await Promise.all(thieves.map((thief) => thief.deviceId()))
  const doubtful = along.doubtful.map(({ deviceId }) => deviceId)
  assert.ok(unknown.every((deviceId) => doubtful.includes(deviceId)))
  await pc.ask(
    'POST /libraries/:id/devices/revoke',
    { id },
    {
      deviceIds: [removed.deviceId, ...unknown],
      known: doubtful.filter((deviceId) => !unknown.includes(deviceId)),
    },
  )
  return newKeys(pc)
}

export async function putOut(pc: Pc, { id }: Shared, other: Pc) {
  const deviceIds = [await other.deviceId()]
  await pc.ask('POST /libraries/:id/devices/revoke', { id }, { deviceIds })
}

export const restore = (pc: Pc, library: Shared, kit: KitInput) =>
  pc.ask('POST /libraries/restore', {}, { ...asked(library), kit })

/** "It isn't lost". */
export async function sayFound(pc: Pc, found: Pc) {
  await sayMine(pc, 'lost-pc', await found.deviceId())
}

/** "It was me", or "It's mine". `key`: where only one notice of that kind is meant. */
export async function sayMine(pc: Pc, about: string, key?: string) {
  const { items } = await pc.ask('GET /notifications')
  const asked = items.filter(({ code, data }) => code === about && (!key || data.key === key))
  for (const { code, data, libraryId } of asked) {
    const issue = { id: libraryId!, code, key: String(data.key) }
    await pc.ask('POST /libraries/:id/issues/:code/:key/dismiss', issue)
  }
}
