import assert from 'node:assert/strict'
import { test } from 'node:test'
import { canonicalBytes } from '../format/canonical.ts'
import { sealTo, signValue } from '../format/crypto.ts'
import { type DeviceKeys, FORMAT, type PersonKeys } from '../format/ids.ts'
import { newPersonKeys, personKeysText } from '../format/keys.ts'
import { handoffPath } from '../format/layout.ts'
import { attachPc, newPc } from '../members/testTeam.ts'
import { openTestFolder } from '../pages/testFolder.ts'
import { loadPersonKeys } from '../store/personKeys.ts'

test('a person’s keys are taken from their own computers alone, and no others for them', async (t) => {
  const { lib, ana, dan, pc, sign, put, sync } = await openTestFolder(t)
  const [own, copied] = [newPc(), newPc()]
  sign([attachPc(lib, ana, own), attachPc(lib, ana, copied)])
  sign([{ type: 'revoke-device', deviceId: copied.deviceId, asCopy: true }])

  async function taken(from: DeviceKeys, keys: PersonKeys, signer = from) {
    const handOff = {
      format: FORMAT,
      kind: 'identity-handoff',
      libraryId: lib.libraryId,
      memberId: ana.memberId,
      voucherDeviceId: from.deviceId,
      deviceId: pc.deviceId,
      personId: ana.keys.personId,
      sealed: sealTo(Buffer.from(personKeysText(keys)), pc.boxPublicKey),
      createdAt: '',
    }
    const file = canonicalBytes(signValue(handOff, signer.signPrivateKey))
    put(handoffPath(from.deviceId, pc.deviceId), file)
    await sync()
    return loadPersonKeys()
  }

  // Her name, and boxes that somebody else can open.
  const { boxPublicKey, boxPrivateKey } = newPersonKeys()
  const forged = { ...ana.keys, boxPublicKey, boxPrivateKey }
  assert.equal(await taken(dan.pcs[0], forged), null)
  assert.equal(await taken(copied, forged), null)
  assert.equal(await taken(own, forged, dan.pcs[0]), null)
  assert.equal(await taken(own, newPersonKeys()), null)
  assert.equal(personKeysText((await taken(own, ana.keys))!), personKeysText(ana.keys))
})
