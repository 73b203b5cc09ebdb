import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import { setDataFolder } from '../../src/main/dataFolder.ts'
import { closeDb, getDb } from '../../src/main/storage/database.ts'
import { forgetContentKey, initContentKey } from '../../src/main/storage/encryption.ts'
import { testKeystore } from '../../src/main/storage/testLibrary.ts'
import { Random } from '../support/random.ts'
import { libraryState } from './libraryState.ts'
import { stepName } from './libraryWork.ts'

const WRITER = fileURLToPath(new URL('killedWriter.ts', import.meta.url))
/** So that making a new library is cut short too, not only writing to an old one. */
const KILLS_IN_ONE_LIBRARY = 5
/** A life ends in one of so many steps, or in the start before them. */
const LONGEST_LIFE = 20
/** Longer than opening a library takes, and than most steps. */
const [START_MS, STEP_MS] = [100, 4]
const WRITES_IN_A_STEP = 8
/** A program that is to be killed gets somewhat further until it is. */
const MOST_STEPS_IN_A_LIFE = 4 * LONGEST_LIFE
const AT_ONCE = 4

/**
 * Kills a program at work on a library, at random moments, and lets it go on from there. Each time
 * the library must be as the last answered step left it, or as the next one does: never between.
 */
export async function proveKills(kills: number, seed = 1) {
  const random = new Random(seed)
  const lives = Math.min(kills, KILLS_IN_ONE_LIBRARY)
  const states = await statesAfterEachStep(lives * MOST_STEPS_IN_A_LIFE)
  let left = kills
  async function work() {
    while (left > 0) {
      const lives = Math.min(KILLS_IN_ONE_LIBRARY, left)
      left -= lives
      await inNewFolder((folder) => killRepeatedly(folder, lives, states, random))
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, work))
}

/** What a library holds after no step, after the first, and so on: nobody kills this one. */
async function statesAfterEachStep(count: number): Promise<string[]> {
  return inNewFolder(async (folder) => {
    const states: string[] = []
    await runWriter([folder, '1', 'states'], (answer, kill) => {
      if (answer !== 'ready') states.push(answer)
      if (states.length > count) kill()
    })
    return states
  })
}

async function killRepeatedly(
  folder: string,
  lives: number,
  states: readonly string[],
  random: Random,
) {
  let done = 0
  for (let life = 0; life < lives; life++) {
    const end = done + random.below(LONGEST_LIFE)
    const diesFromWithin = random.below(3) > 0
    const moment = diesFromWithin ? `${end + 1}:${random.below(WRITES_IN_A_STEP)}` : ''
    let answered = done
    await runWriter([folder, String(done + 1), moment], (answer, kill) => {
      if (answer !== 'ready') answered = Number(answer)
      if (diesFromWithin || answered !== end) return
      setTimeout(kill, random.next() * (answer === 'ready' ? START_MS : STEP_MS))
    })
    done = states.indexOf(stateOf(folder))
    assert.ok(
      done === answered || done === answered + 1,
      `${answered} steps were answered, and the library is ${done < 0 ? 'as no step leaves it' : `at step ${done}`}. The next one was ${stepName(answered + 1)}.`,
    )
  }
}

/** Ends when the program was killed, by itself or by the listener. */
async function runWriter(args: string[], listen: (answer: string, kill: () => void) => void) {
  const writer = spawn(process.execPath, [WRITER, ...args], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const ended = new Promise((resolve, reject) => {
    writer.on('error', reject)
    writer.on('close', (_code, signal) => resolve(signal))
  })
  for await (const answer of createInterface(writer.stdout)) {
    listen(answer, () => writer.kill('SIGKILL'))
  }
  assert.equal(await ended, 'SIGKILL', 'the program ended by itself')
}

function stateOf(folder: string): string {
  setDataFolder(folder)
  initContentKey(testKeystore)
  try {
    assert.equal(getDb().prepare('PRAGMA integrity_check').get()?.integrity_check, 'ok')
    return libraryState()
  } finally {
    closeDb()
    forgetContentKey()
  }
}

async function inNewFolder<Result>(use: (folder: string) => Promise<Result>): Promise<Result> {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-kill-'))
  try {
    return await use(folder)
  } finally {
    rmSync(folder, { recursive: true })
  }
}
