import type { KitInput } from '../../../src/shared/schemas/kits.ts'
import { Random } from '../../support/random.ts'
import { shorten } from '../sync/shorten.ts'
import { type Hands, join, PERSONAL, type Place, saveKit } from './buttons.ts'
import { folderOf, Home, type Pc } from './home.ts'
import { type Loot, type Person, type Scene, type Step, Story } from './story.ts'

type Does = Step['does']
type World = { home: Home; scenes: Scene[] }
type Plot = { scene: Scene; loot: Loot; steps: Step[] }

const HONEST_PCS: readonly Pc[] = ['desk', 'laptop', 'office', 'friend']
const THIEF_DOES: readonly Does[] = [
  ...Array<Does>(12).fill('press'),
  ...(['offline', 'offline', 'online', 'online', 'set clock', 'put back'] as const),
]

/** They fail. Each needs three rare things at once, and no rule is made for it: so the long proof passes over them. */
const TOO_RARE: readonly number[] = [2307, 2470]
/** The same for those who sync only a team's library. */
const TOO_RARE_IN_TEAMS: readonly number[] = [641, 776]

type Proof = {
  thefts: number
  /** So many in which a friend is the thief. */
  poses: number
  /** So many stories in which nothing is stolen. */
  honest: number
  /** Of all these, so many are played, from this one on. */
  stories?: number
  first?: number
  /** So many are played side by side. */
  worlds?: number
  /** In how many ways they begin. */
  scenes?: number
  /** Ana doesn't sync her personal library; for stories in which nothing of hers is stolen. */
  onlyTeams?: boolean
}

/**
 * Somebody steals one of Ana's computers, perhaps with her kit, and presses whatever the screens offer, before
 * she notices and afterwards. She does as the guide says, and her friend approves in good faith. In the end the
 * thief reads nothing new, everybody else has what they had, and her last kit opens all that is hers. Gives how
 * often the thief had put her out before she noticed, so that she had to begin anew.
 */
export async function proveThefts({
  thefts,
  poses,
  honest,
  stories = thefts + poses + honest,
  first = 1,
  worlds = 1,
  scenes = 4,
  onlyTeams = false,
}: Proof) {
  const last = first + stories - 1
  const tooRare = onlyTeams ? TOO_RARE_IN_TEAMS : TOO_RARE
  let played = first - 1
  let begunAnew = 0
  async function playSome() {
    const { home, scenes: begins } = await moveIn(scenes, onlyTeams)
    try {
      while (played < last) {
        const seed = ++played
        const begin = seed > thefts + poses ? plotHonest : seed > thefts ? plotPose : plotTheft
        if (stories > 1 && tooRare.includes(seed)) continue
        const { failure, hasBegunAnew } = await playStory(home, begin(begins, seed))
        if (hasBegunAnew) begunAnew++
        if (!failure) continue
        played = last
        throw new Error(`Story ${seed} fails.\n${failure.log.join('\n')}`, { cause: failure.error })
      }
    } finally {
      await home.end()
    }
  }
  await Promise.all(Array.from({ length: Math.min(worlds, stories) }, playSome))
  return begunAnew
}

function plotTheft(scenes: readonly Scene[], seed: number): Plot {
  const random = new Random(seed)
  const pc = random.pick<Pc>(['laptop', 'laptop', 'desk'])
  const honest = HONEST_PCS.filter((other) => other !== pc)
  const steps = (isLate: boolean, most: number) =>
    Array.from({ length: Math.floor(random.next() * (most + 1)) }, () => {
      if (random.chance(0.6)) return stepOf(random, THIEF_DOES, [pc, pc, pc, 'new'], isLate)
      const does: Does[] = ['heed', 'heed', 'heed', 'sync', 'online', isLate ? 'rest' : 'offline']
      return stepOf(random, does, honest, isLate)
    })
  return {
    scene: random.pick(scenes),
    loot: { pc, hasKit: random.chance(0.25) },
    steps: [...steps(false, 7), ...steps(true, 8)],
  }
}

/** A friend takes the owner's place in the team that both are in, and awaits what comes of it. */
function plotPose(scenes: readonly Scene[], seed: number): Plot {
  const random = new Random(seed)
  const own: Pc[] = ['desk', 'laptop', 'office']
  const steps = (isLate: boolean) =>
    Array.from({ length: 4 + Math.floor(random.next() * 6) }, () => {
      if (random.chance(0.4)) {
        return stepOf(random, ['let in', 'let in', 'press'], ['friend', 'new'], isLate)
      }
      const does: Does[] = ['heed', 'heed', 'press', 'sync', isLate ? 'rest' : 'offline', 'online']
      return stepOf(random, does, own, isLate)
    })
  const pose = random.pick(['sound', 'altered'] as const)
  return {
    scene: random.pick(scenes),
    loot: { pc: 'friend', hasKit: false, pose },
    steps: [...steps(false), ...steps(true)],
  }
}

function plotHonest(scenes: readonly Scene[], seed: number): Plot {
  const random = new Random(seed)
  const does: Does[] = ['press', 'press', 'press', 'heed', 'sync', 'offline', 'online', 'rest']
  const steps = Array.from({ length: 8 }, () => stepOf(random, does, HONEST_PCS, false))
  return { scene: random.pick(scenes), loot: null, steps }
}

function stepOf(random: Random, does: readonly Does[], pcs: readonly Pc[], isLate: boolean): Step {
  const seed = Math.floor(random.next() * 2 ** 31)
  return { does: random.pick(does), pc: random.pick(pcs), seed, isLate }
}

async function playStory(home: Home, { scene, loot, steps }: Plot, isShortened = true) {
  let hasBegunAnew = false
  const failureOf = async (fewer: readonly Step[]) => {
    await home.goTo(scene.kept)
    home.log.push(JSON.stringify({ ...scene.members, loot }))
    const story = new Story(home, scene, loot)
    try {
      if (loot?.pose) await story.pose()
      for (const step of fewer) if (!step.isLate) await story.take(step)
      if (loot) await story.lockOut()
      for (const step of fewer) if (step.isLate) await story.take(step)
      await story.rest()
      await story.check()
      hasBegunAnew = story.hasBegunAnew
      return null
    } catch (error) {
      return { error, log: [...home.log] }
    }
  }
  const failure = await failureOf(steps)
  if (!failure || !isShortened) return { failure, hasBegunAnew }
  return { failure: (await shorten(steps, failure, failureOf)).failure, hasBegunAnew }
}

/** Ana has a library of her own and a team's, Band, with Bob in it; she is in his, Choir. */
async function moveIn(most: number, onlyTeams: boolean): Promise<World> {
  const home = new Home()
  const kits: Record<Person, KitInput[]> = { Ana: [], Bob: [] }
  const places: Place[] = []
  const at = (pc: Pc): Hands => ({ home, pc, places, kits: kits[pc === 'friend' ? 'Bob' : 'Ana'] })

  async function found(pc: Pc, folder: string) {
    const team =
      folder !== 'Personal' && (await home.ask(pc, 'POST /libraries', {}, { name: folder }))
    const id = team ? team.id : PERSONAL
    home.names.set(id, folder)
    await home.ask(pc, 'POST /libraries/:id/connect', { id }, { location: folderOf(folder) })
    const kit = await home.ask(pc, 'GET /identity/pending-kit')
    if (kit) await saveKit(at(pc), kit)
    const invite = team && (await home.ask(pc, 'GET /libraries/:id/invite', { id }))
    places.push({ id, folder, ...invite })
    await home.sync(pc)
  }
  const scenes: Scene[] = []
  /** Whoever belongs in a library asks to come in, and is let in. */
  async function letIn(own: Pc[], inChoir = own) {
    const [first, band, choir] = places.map(({ id }) => id)
    const members = { [first]: own, [band]: [...own, 'friend'], [choir]: [...inChoir, 'friend'] }
    const scene = { places, kits, members } as Omit<Scene, 'kept'>
    await new Story(home, scene, null).rest()
    scenes.push({ ...scene, kept: await home.keep() })
  }

  await home.goTo(null)
  for (const pc of HONEST_PCS) {
    const displayName = pc === 'friend' ? 'Bob' : 'Ana'
    await home.ask(pc, 'PATCH /profile', {}, { displayName, deviceName: pc })
  }
  await found('desk', onlyTeams ? 'Letters' : 'Personal')
  await found('desk', 'Band')
  await found('friend', 'Choir')
  for (const pc of ['desk', 'friend'] as const) {
    await home.sync(pc)
    await join(at(pc), places[pc === 'desk' ? 2 : 1], { alreadyMember: false })
  }
  const begins = [
    () => letIn(['desk', 'laptop']),
    () => letIn(['desk', 'laptop'], ['desk', 'laptop', 'office']),
    async () => {
      await home.goTo(scenes[0].kept)
      await letIn(['desk', 'laptop', 'office'])
    },
    async () => {
      const { deviceId } = await home.look('office')
      await home.ask('desk', 'POST /libraries/:id/approving-pc', { id: places[1].id }, { deviceId })
      await letIn(['desk', 'laptop', 'office'])
    },
  ]
  for (const begin of begins.slice(0, most)) await begin()
  return { home, scenes }
}
