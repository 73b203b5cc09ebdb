import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { setDataFolder } from '../../src/main/dataFolder.ts'
import { closeDb, getDb } from '../../src/main/storage/database.ts'
import { forgetContentKey, initContentKey } from '../../src/main/storage/encryption.ts'
import { canonicalBytes } from '../../src/main/sync/format/canonical.ts'
import { initSodium } from '../../src/main/sync/format/crypto.ts'
import { LIBRARY_FILE } from '../../src/main/sync/format/layout.ts'
import { recordFileBytes, recordPath } from '../../src/main/sync/format/records.ts'
import { installSync } from '../../src/main/sync/install.ts'
import {
  addMember,
  byPc,
  foundLibrary,
  newPerson,
  nextVersion,
} from '../../src/main/sync/members/testTeam.ts'
import { openKeystore } from '../../src/platform/keystore.ts'
import type { ListedBlock } from '../../src/shared/items.ts'
import { type BackEnd, startBackEnd } from '../support/backEnd.ts'
import { Random } from '../support/random.ts'
import { HostileFolder } from './hostileFiles.ts'
import { joinLibraries, libraryFile } from './sync/founding.ts'

const MEMORY = '--max-old-space-size=512'
/** For one answer, also where other programs keep the processors busy. */
const PATIENCE_MS = 20_000
/** For work to reach the others. */
const ARRIVAL_MS = 5 * 60_000

/**
 * Three people share a library, while a reader, an editor and a former member put anything into its
 * folder. All three programs must go on answering, and share their people's work meanwhile. Tells the
 * longest time that anybody waited for an answer.
 */
export async function proveHostileFolder(attacks: number, seed = 1): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-hostile-folder-'))
  const random = new Random(seed)
  const done: string[] = []
  const team: BackEnd[] = []
  try {
    const hostile = await openTeam(folder, random, team)
    let longest = 0
    for (let round = 0; done.length < attacks; round++) {
      const isOver = new AbortController()
      // Writing hundreds of megabytes keeps this program busy, too.
      let isWriting = true
      const waits = Promise.all(
        team.map((backEnd) => keepAsking(backEnd, isOver.signal, () => !isWriting)),
      )
      const attack = async () => {
        for (let left = 5; left > 0 && done.length < attacks; left--) {
          done.push(hostile.attack())
          await wait(0)
        }
        isWriting = false
        await shareWork(team, `round ${round}`)
      }
      await Promise.race([attack(), waits]).finally(() => isOver.abort())
      longest = Math.max(longest, ...(await waits))
    }
    return longest
  } catch (error) {
    throw new Error(`With seed ${seed}, after these: ${done.join('; ')}`, { cause: error })
  } finally {
    await Promise.all(team.map((backEnd) => backEnd.stop()))
    rmSync(folder, { recursive: true, maxRetries: 9 })
  }
}

/** Fills `team` with the back ends as they start, so that all of them end whatever happens. */
async function openTeam(folder: string, random: Random, team: BackEnd[]): Promise<HostileFolder> {
  await initSodium()
  const people = Array.from({ length: 3 }, () => newPerson())
  const [reader, editor, former] = [newPerson(), newPerson(), newPerson()]
  const { lib, first } = foundLibrary(people[0])
  const signer = byPc(people[0].pcs[0])
  const joined = nextVersion(lib, first, signer, [
    ...people.slice(1).map((person) => addMember(lib, person, 'owner')),
    addMember(lib, reader, 'reader'),
    addMember(lib, editor, 'editor'),
    addMember(lib, former, 'editor'),
  ])
  const { memberId } = former
  const head = nextVersion(lib, joined, signer, [{ type: 'remove-member', memberId }])
  const chain = [first, joined, head].map(({ record }) => record)
  const file = libraryFile(lib, people[0])
  const root = join(folder, 'shared')
  for (const [path, bytes] of [
    [LIBRARY_FILE, canonicalBytes(file)],
    ...chain.map((record) => [recordPath(record), recordFileBytes(record)] as const),
  ] as const) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), bytes)
  }
  for (const [index, { pcs }] of people.entries()) {
    const dataFolder = join(folder, `${index}`)
    mkdirSync(dataFolder)
    setDataFolder(dataFolder)
    const keystore = openKeystore({ ...process.env, XDG_STATE_HOME: join(dataFolder, 'state') })
    installSync({ keystore, takesPreReleases: () => false, copyDeleted: async () => {} })
    initContentKey(keystore)
    getDb()
    joinLibraries(dataFolder, pcs[0], [{ id: 'team', file, chain, root }])
    closeDb()
    forgetContentKey()
    team.push(await startBackEnd({ dataFolder, env: { NODE_OPTIONS: MEMORY } }))
  }
  const writers = [reader, editor, former].map(({ pcs }) => pcs[0])
  return new HostileFolder(root, random, head, writers)
}

/** Gives the longest time that an answer took, of those that count. */
async function keepAsking(
  backEnd: BackEnd,
  signal: AbortSignal,
  counts: () => boolean,
): Promise<number> {
  let longest = 0
  while (!signal.aborted) {
    const isCounted = counts()
    const began = performance.now()
    for (const path of ['/libraries-overview', '/notifications']) {
      const answer = backEnd.request('renderer', 'GET', path)
      const { status } = await Promise.race([answer, tooLate(PATIENCE_MS, 'No answer.')])
      assert.equal(status, 200)
    }
    if (isCounted) longest = Math.max(longest, performance.now() - began)
    await wait(50)
  }
  return longest
}

/** Each writes a block, and all get all of them. */
async function shareWork(team: readonly BackEnd[], round: string) {
  const names = team.map((_, index) => `${round} by ${index}`)
  await Promise.all(
    team.map(async (backEnd, index) => {
      const block = { type: 'Task', name: names[index], content: names[index] }
      const { status } = await backEnd.request('renderer', 'POST', '/blocks?libraryId=team', block)
      assert.equal(status, 201)
    }),
  )
  const late = tooLate(ARRIVAL_MS, 'Work didn’t arrive.')
  for (const backEnd of team) {
    for (let missing = names; missing.length > 0; await Promise.race([wait(200), late])) {
      const path = '/blocks?libraryId=team'
      const { body } = await backEnd.request<ListedBlock[]>('renderer', 'GET', path)
      const held = new Set(body.map(({ name }) => name))
      missing = names.filter((name) => !held.has(name))
    }
  }
}

async function tooLate(ms: number, message: string): Promise<never> {
  await wait(ms, null, { ref: false })
  throw new Error(message)
}
