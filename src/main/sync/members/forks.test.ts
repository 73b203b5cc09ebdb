/*
 * Lets two or more sides continue the same member list differently and checks which side
 * `decideFork` counts and which ones `canBeSettledBy` would keep. The cases are tables of sides,
 * each a list of versions made up of a signer and its operations. `decide` signs them one after
 * another on top of the shared `head` and turns the resulting records back into the places of
 * their sides. The people, computers and `head` are made once while the module loads, and every
 * case starts from them.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { initSodium } from '../format/crypto.ts'
import type { DeviceKeys } from '../format/ids.ts'
import { canBeSettledBy, decideFork, followersIn } from './forks.ts'
import type { MemberListOp } from './operations.ts'
import {
  attachPc,
  byPc,
  byPerson,
  foundLibrary,
  newPerson,
  nextVersion,
  resetIdentity,
  type TestVersion,
} from './testTeam.ts'

// Awaited here and not in a hook, since keys are already made while the module loads, both just
// below and in the tables.
await initSodium()

/** Ana approves on her desk. */
const ana = newPerson(4)
const [desk, laptop, office, phone] = ana.pcs
const { lib, first } = foundLibrary(ana)
const head = nextVersion(
  lib,
  first,
  byPc(desk),
  ana.pcs.slice(1).map((pc) => attachPc(lib, ana, pc)),
)

type Signed = [signer: ReturnType<typeof byPc>, ...ops: MemberListOp[]]
const byDesk = byPc(desk)
/**
 * Signs as the person, not as one of her computers, so it still works for a side that has no
 * computer at hand.
 */
const byKit = byPerson(ana)
const rename: MemberListOp = { type: 'rename', name: 'New' }
const lose = ({ deviceId }: DeviceKeys): MemberListOp => ({ type: 'revoke-device', deviceId })
/**
 * Each call makes other keys, so two sides that both use it never agree on the new identity.
 */
const newKeys = (pc: DeviceKeys) => resetIdentity(lib, ana, newPerson().keys, pc)
const approve = ({ deviceId }: DeviceKeys): MemberListOp => ({ type: 'hand-approving', deviceId })

/** Each side is signed version after version. Gives what is decided, by the side's place. */
function decide(...sides: Signed[][]) {
  const versions = sides.map((side) => {
    const signed: TestVersion[] = []
    for (const [signer, ...ops] of side) {
      // The first version of a side follows `head`, each later one the version before it. That
      // makes the sides true rivals: their first versions share one predecessor.
      signed.push(nextVersion(lib, signed.at(-1) ?? head, signer, ops))
    }
    return signed
  })
  const firsts = versions.map(([{ record }]) => record)
  // Versions of all sides go in together, the first ones included; `decideFork` gets only those
  // first ones as the candidates.
  const followers = followersIn(versions.flat().map(({ record }) => record))
  const verdict = decideFork(head.record, firsts, followers)
  const settlement = canBeSettledBy(head.record, firsts, followers)
  // `indexOf` compares by reference, so the verdict has to be the very record that was passed in;
  // a copy would give -1. Null and 'people' pass through as they are.
  return {
    counts: verdict === null || verdict === 'people' ? verdict : firsts.indexOf(verdict),
    kept: settlement?.kept.map((version) => firsts.indexOf(version)) ?? null,
  }
}

/**
 * Removes the very laptop that `taken` hands the approving to, which is what sets the two against
 * each other.
 */
const owner: Signed[] = [
  [byDesk, lose(laptop)],
  [byDesk, newKeys(desk)],
]
const taken: Signed = [byKit, approve(laptop)]
// The last value is the place of the side that counts, from 0, or 'people' or null where none
// does. In the first case the desk only renames, so the side signed by the kit counts: 1.
for (const [what, sides, counts] of [
  ['what was signed by the kit, where nobody was put out', [[[byDesk, rename]], [taken]], 1],
  ['who removed the other', [owner, [taken]], 0],
  [
    'who removed the other, whatever that one does',
    [owner, [taken, [byPc(laptop), newKeys(laptop)]]],
    0,
  ],
  ['who replaced the keys that signed the other', [[[byDesk, newKeys(desk)]], [taken]], 0],
  [
    'who removed the approving computer',
    [[[byDesk, rename]], [taken, [byPc(laptop), lose(desk)]]],
    1,
  ],
  ['nobody, where both say so', [owner, [taken, [byPc(laptop), lose(desk)]]], 'people'],
  [
    'who replaced the keys since, where the kit was opened twice',
    [
      [taken],
      [
        [byKit, approve(office)],
        [byPc(office), newKeys(office)],
      ],
    ],
    1,
  ],
  [
    'nobody, where both have done that',
    [
      [taken, [byPc(laptop), newKeys(laptop)]],
      [
        [byKit, approve(office)],
        [byPc(office), newKeys(office)],
      ],
    ],
    'people',
  ],
  [
    'the kit over two copies, one of which has retired it',
    [
      [[byDesk, lose(phone)]],
      [[byDesk, rename]],
      [[byKit, approve(office), { ...lose(desk), asCopy: true } as MemberListOp]],
    ],
    2,
  ],
  [
    'nobody, where a lost computer was put back as it was before',
    [
      [
        [byDesk, approve(laptop)],
        [byPc(laptop), lose(desk)],
      ],
      [[byDesk, rename]],
    ],
    'people',
  ],
  [
    'nobody, where that one has also replaced the keys twice',
    [
      [
        [byKit, newKeys(laptop)],
        [byDesk, lose(laptop)],
      ],
      [[byKit, newKeys(laptop)]],
    ],
    'people',
  ],
  ['new keys, over a kit that was opened twice', [[taken], [[byKit, approve(office)]]], null],
] satisfies [string, Signed[][], unknown][]) {
  test(`of two member lists counts ${what}`, () => {
    assert.equal(decide(...sides).counts, counts)
  })
}

test('of keys that were replaced twice, none is kept whose computer the other side has removed', () => {
  // Made once for all cases, so that only the added removals differ between them.
  const [byLaptop, byOffice] = [newKeys(laptop), newKeys(office)]
  // In the second case side 1 also removes the laptop, from which side 0 took its new keys, so
  // only 1 is kept. In the third each removes the other's computer: nothing can be kept, and
  // people have to decide.
  for (const [sides, expected] of [
    [
      [
        [byKit, byLaptop],
        [byKit, byOffice],
      ],
      { counts: null, kept: [0, 1] },
    ],
    [
      [
        [byKit, byLaptop],
        [byKit, byOffice, lose(laptop)],
      ],
      { counts: null, kept: [1] },
    ],
    [
      [
        [byKit, byLaptop, lose(office)],
        [byKit, byOffice, lose(laptop)],
      ],
      { counts: 'people', kept: null },
    ],
    // The approving computer can't settle it where it is out.
    [
      [
        [byKit, byLaptop],
        [byKit, byOffice, approve(office), lose(desk)],
      ],
      { counts: 'people', kept: null },
    ],
  ] satisfies [Signed[], unknown][]) {
    // Each side is a single version here, so it is wrapped to become the list of versions that
    // `decide` takes.
    assert.deepEqual(decide(...sides.map((signed) => [signed])), expected)
  }
})
