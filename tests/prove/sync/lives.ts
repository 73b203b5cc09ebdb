import { Random } from '../../support/random.ts'
import { Life, type Step } from './life.ts'
import { LifeWorld, newPcs, type Pc } from './lifeWorld.ts'
import { shorten } from './shorten.ts'

const STEP_COUNT = 60

const DOES = Object.entries({
  write: 10,
  'add pack': 1,
  pass: 10,
  deliver: 12,
  'come in': 6,
  answer: 8,
  decline: 1,
  'change role': 1,
  'hand approving': 1,
  transfer: 1,
  'remove member': 1,
  'invite back': 1,
  'revoke computer': 1,
  'lose disk': 1,
  'copy disk': 1,
  'use backup': 2,
  'take off': 1,
  rejoin: 3,
  'new keys': 1,
  'approve with kit': 1,
  'new folder': 1,
  resync: 1,
}).flatMap(([does, times]) => Array<string>(times).fill(does))

const TEAM = ['Ana', 'Ana', 'Dan', 'Dan', 'Eva']
const OWN = ['Ana', 'Ana', 'Ana']

/**
 * People found a library, come, go, lose computers and hand it over in any order, while a lagging cloud
 * lies between them, folders fail and computers go off. In the end everybody who belongs in gets in and has
 * the same; whoever was put out neither reads nor writes.
 */
export function proveLives(lives: number, firstSeed = 1) {
  return proveAll(TEAM, lives, firstSeed)
}

/** The same for the personal library, which one person has on several computers. */
export function proveOwnLives(lives: number, firstSeed = 1) {
  return proveAll(OWN, lives, firstSeed)
}

async function proveAll(owners: readonly string[], lives: number, firstSeed: number) {
  const pcs = newPcs(owners.length)
  try {
    for (let seed = firstSeed; seed < firstSeed + lives; seed++) await proveLife(pcs, owners, seed)
  } finally {
    await Promise.all(pcs.map((pc) => pc.stop()))
  }
}

async function proveLife(pcs: readonly Pc[], owners: readonly string[], seed: number) {
  const random = new Random(seed)
  const below = (limit: number) => Math.floor(random.next() * limit)
  const steps = Array.from(
    { length: STEP_COUNT },
    (): Step => ({ pc: below(pcs.length), does: random.pick(DOES), seed: below(2 ** 31) }),
  )
  const failure = await failureOf(pcs, owners, steps)
  if (!failure) return
  const { log, error } = (await shorten(steps, failure, (fewer) => failureOf(pcs, owners, fewer)))
    .failure
  throw new Error(`Life ${seed} fails.\n${log.join('\n')}`, { cause: error })
}

async function failureOf(pcs: readonly Pc[], owners: readonly string[], steps: readonly Step[]) {
  const world = new LifeWorld(pcs, owners)
  try {
    const life = await beginLife(world)
    world.isTroubled = true
    for (const step of steps) await life.take(step)
    world.isTroubled = false
    await life.settle()
    await life.compare()
    return null
  } catch (error) {
    return { error, log: world.log }
  } finally {
    world.end()
  }
}

async function beginLife(world: LifeWorld): Promise<Life> {
  for (const pc of world.owners.keys()) await world.newDisk(pc, pc + 1)
  const id = world.owners === OWN ? 'local' : (await world.flow(0, 1, 'createLibrary', 'Team'))!
  await world.collectKit(0)
  await world.toNewCloud(0, id, (root) => world.flow(0, 2, 'connectLibrary', id, root))
  await world.collectKit(0)
  const invite = id === 'local' ? undefined : (await world.flow(0, 3, 'inviteLine', id))!
  world.log.length = 0
  return new Life(world, id, invite)
}
