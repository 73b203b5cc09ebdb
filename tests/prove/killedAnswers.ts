import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { startBackEnd } from '../support/backEnd.ts'
import { startModelServer } from '../support/modelServer.ts'
import { Random } from '../support/random.ts'

/** What was written longer ago than this must be there after a kill. */
const KEPT_AFTER_MS = 3000
const WORD_MS = 50
const LONGEST_LIFE_MS = 8000

/** Kills the application in the middle of answers, at random moments: no more than their last words are lost. */
export async function proveKilledAnswers(kills: number, seed = 1) {
  const random = new Random(seed)
  for (let kill = 0; kill < kills; kill++) await killAnAnswer(random.below(LONGEST_LIFE_MS))
}

async function killAnAnswer(lifeMs: number) {
  const dataFolder = mkdtempSync(join(tmpdir(), 'brindlewick-answer-'))
  const words = Array.from({ length: (2 * LONGEST_LIFE_MS) / WORD_MS }, (_, n) => `word${n} `)
  const server = await startModelServer({
    otherwise: () => ({ says: words.flatMap((word) => [word, { wait: WORD_MS }]) }),
  })
  try {
    const first = await startBackEnd({ dataFolder })
    const ask = <Body>(method: string, path: string, body?: object) =>
      first.request<Body>('renderer', method, path, body)
    await ask('PUT', '/ai/keys/openai-compatible', { baseUrl: server.address })
    const chat = { provider: 'openai-compatible', model: 'test' }
    const { id } = (await ask<{ id: string }>('POST', '/chats', chat)).body
    // It never answers: its back end is killed.
    const answer = ask('POST', `/chats/${id}/messages`, { content: 'Go on' }).catch(() => {})
    while (server.requests.length === 0) await wait(5)
    await wait(lifeMs)
    process.kill(first.pid!, 'SIGKILL')
    await answer

    const second = await startBackEnd({ dataFolder })
    const opened = await second.request<{ messages: { content: string }[] }>(
      'renderer',
      'GET',
      `/chats/${id}`,
    )
    const stored = opened.body.messages.at(-1)?.content ?? ''
    await second.stop()
    // A busy computer writes fewer words in a time, never more.
    const due = Math.max(0, lifeMs - KEPT_AFTER_MS) / (2 * WORD_MS)
    const count = stored.split(' ').filter((word) => word !== '').length
    assert.ok(words.join('').startsWith(stored), 'the stored words are those that came')
    assert.ok(count >= due, `${count} words were kept after ${Math.round(lifeMs)} ms`)
  } finally {
    await server.close()
    rmSync(dataFolder, { recursive: true, force: true })
  }
}
