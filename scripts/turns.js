// Starts and tests of one copy of the sources take turns when they change what all of them use.

import { mkdirSync, rmSync, statSync, utimesSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'

const RENEW_MS = 500
/** Whoever was killed in its turn no longer renews it. */
const GIVEN_UP_MS = 5000
const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP']

/**
 * Does a job while no other process does one for the same folder. The folder exists as long as
 * somebody has the turn.
 *
 * @template Result
 * @param {string} folder
 * @param {() => Promise<Result>} job
 */
export async function inTurn(folder, job) {
  await takeTurn(folder)
  const end = () => rmSync(folder, { recursive: true, force: true })
  const stop = () => process.exit(1)
  process.once('exit', end)
  for (const signal of SIGNALS) process.once(signal, stop)
  const renewing = setInterval(() => renew(folder), RENEW_MS)
  try {
    return await job()
  } finally {
    clearInterval(renewing)
    for (const signal of SIGNALS) process.off(signal, stop)
    process.off('exit', end)
    end()
  }
}

async function takeTurn(folder) {
  let renewedAt = 0
  // Counted by our own waiting: clocks are set, and computers sleep.
  let seenAt = performance.now()
  while (!isFree(folder)) {
    await wait(50)
    const latest = statSync(folder, { throwIfNoEntry: false })?.mtimeMs ?? 0
    if (latest !== renewedAt) {
      renewedAt = latest
      seenAt = performance.now()
    } else if (performance.now() - seenAt > GIVEN_UP_MS) {
      rmSync(folder, { recursive: true, force: true })
    }
  }
}

function isFree(folder) {
  try {
    mkdirSync(folder)
    return true
  } catch (error) {
    if (error.code === 'EEXIST') return false
    throw error
  }
}

function renew(folder) {
  mkdirSync(folder, { recursive: true }) // somebody may have emptied the place where it lies
  const now = new Date()
  utimesSync(folder, now, now)
}
