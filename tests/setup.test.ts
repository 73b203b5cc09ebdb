/*
 * Checks that inTurn lets one process work at a time and that a killed process leaves the turn
 * free. Each job is a separate process that asks for the same turn and appends to the same file,
 * so the text of that file shows how the jobs followed each other.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'

test('jobs of several starts never overlap, and a killed one blocks nobody', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'turns-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const jobs = [1, 2, 3].map(() => startJob(t, folder, 300))
  await Promise.all(jobs.map((job) => once(job, 'close')))
  // Overlapping jobs would leave "begins begins" somewhere. Which job goes first doesn't matter,
  // as all write the same words.
  assert.equal(readFileSync(join(folder, 'said'), 'utf8'), 'begins ends begins ends begins ends ')

  const killed = startJob(t, folder, 60_000)
  // The job prints only once it has the turn; killed sooner, it might have held nothing.
  await once(killed.stdout, 'data')
  killed.kill('SIGKILL')
  const [code] = await once(startJob(t, folder, 0), 'close')
  assert.equal(code, 0)
})

/** A process that notes when its turn begins and ends. */
function startJob(t: TestContext, folder: string, lastsMs: number) {
  // JSON.stringify turns each path into a quoted literal, so backslashes in it survive.
  const source = `
    import { appendFileSync } from 'node:fs'
    import { inTurn } from ${JSON.stringify(import.meta.resolve('../scripts/turns.js'))}
    await inTurn(${JSON.stringify(join(folder, 'turn'))}, async () => {
      appendFileSync(${JSON.stringify(join(folder, 'said'))}, 'begins ')
      console.log('begins')
      await new Promise((resolve) => setTimeout(resolve, ${lastsMs}))
      appendFileSync(${JSON.stringify(join(folder, 'said'))}, 'ends ')
    })`
  const job = spawn(process.execPath, ['--input-type=module', '--eval', source])
  t.after(() => job.kill('SIGKILL'))
  return job
}
