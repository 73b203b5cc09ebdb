/** What becomes of people's own things when computers and people join a library, with whole back ends. */

import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, renameSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { BlockVersion, Library } from '../src/shared/items.ts'
import type { NotificationItem } from '../src/shared/schemas/notifications.ts'
import type { AppConfig, AppSettings } from '../src/shared/settings/defaults.ts'
import { type BackEnd, startBackEnd } from './support/backEnd.ts'

async function startTwo(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-joining-'))
  const root = join(folder, 'shared')
  mkdirSync(root)
  const pcs = await Promise.all([startBackEnd(), startBackEnd()])
  t.after(async () => {
    await Promise.all(pcs.map((pc) => pc.stop()))
    rmSync(folder, { recursive: true })
  })
  return { root, pcs }
}

async function ask<Answer>(pc: BackEnd, method: string, path: string, body?: object) {
  const answer = await pc.request<Answer>('renderer', method, path, body)
  assert.ok(answer.status < 300, `${method} ${path}: ${JSON.stringify(answer.body)}`)
  return answer.body
}

async function bell(pc: BackEnd) {
  const { items } = await ask<{ items: NotificationItem[] }>(pc, 'GET', '/notifications')
  return items.filter(({ code }) => code !== 'confirm-kit')
}

async function syncAll(pcs: readonly BackEnd[], libraryId: string) {
  for (const pc of [...pcs, ...pcs, ...pcs]) await ask(pc, 'POST', `/libraries/${libraryId}/sync`)
}

/** Lets in whoever asks. */
async function approve(pc: BackEnd, libraryId: string, options: object) {
  await ask(pc, 'POST', `/libraries/${libraryId}/sync`)
  const request = (await bell(pc)).find(({ code }) => code === 'join-request')!
  await ask(pc, 'POST', `/libraries/${libraryId}/requests/${request.data.key}/approve`, options)
}

test('nothing that somebody wrote in the settings of two computers is lost', async (t) => {
  const { root, pcs } = await startTwo(t)
  const [desk, laptop] = pcs
  const write = async (pc: BackEnd, instruction: number, text: string) => {
    const { aiInstructions, webBookmarks } = await ask<AppSettings>(pc, 'GET', '/settings')
    const entries = aiInstructions.entries.map((entry, at) =>
      at === instruction ? { ...entry, text } : entry,
    )
    const bookmark = { id: text, title: text, url: `https://${text}.example/` }
    await ask(pc, 'PATCH', '/settings', {
      aiInstructions: { ...aiInstructions, entries },
      webBookmarks: [...webBookmarks, bookmark],
    })
    const { blockTypes } = await ask<AppConfig>(pc, 'GET', '/config')
    await ask(pc, 'PATCH', '/config', { blockTypes: [...blockTypes, text] })
  }
  const written = async (pc: BackEnd) => {
    const { aiInstructions, webBookmarks } = await ask<AppSettings>(pc, 'GET', '/settings')
    const { blockTypes } = await ask<AppConfig>(pc, 'GET', '/config')
    const own = webBookmarks.filter(({ id }) => !id.startsWith('default-')).map(({ id }) => id)
    const texts = aiInstructions.entries.slice(0, 4).map(({ text }) => text)
    return { texts, own, types: blockTypes.slice(-own.length) }
  }
  await write(desk, 0, 'desk')
  await write(laptop, 1, 'laptop')
  await ask(desk, 'POST', '/libraries/local/connect', { location: root })
  await ask(laptop, 'POST', '/libraries/join', { location: root, alreadyMember: true })
  await approve(desk, 'local', { asMine: true })
  await syncAll(pcs, 'local')

  renameSync(root, `${root}-away`)
  await syncAll(pcs, 'local')
  await write(desk, 2, 'more')
  await write(laptop, 3, 'other')
  renameSync(`${root}-away`, root)
  await syncAll(pcs, 'local')
  const [here, there] = [await written(desk), await written(laptop)]
  assert.deepEqual(here, there)
  assert.deepEqual(here.texts, ['desk', 'laptop', 'more', 'other'])
  for (const names of [here.own, here.types]) {
    assert.deepEqual(names.toSorted(), ['desk', 'laptop', 'more', 'other'])
  }
  assert.deepEqual([await bell(desk), await bell(laptop)], [[], []])
})

test('who comes back to a team has the role that is given now, and nothing of the leaving is told', async (t) => {
  const { root, pcs } = await startTwo(t)
  const [ana, ben] = pcs
  const { id } = await ask<Library>(ana, 'POST', '/libraries', { name: 'Team' })
  await ask(ana, 'POST', `/libraries/${id}/connect`, { location: root })
  const { invite } = await ask<{ invite: string }>(ana, 'GET', `/libraries/${id}/invite`)
  const letIn = async (role: string) => {
    const asking = { location: root, invite, alreadyMember: false }
    await ask(ben, 'POST', '/libraries/join', asking)
    await approve(ana, id, { displayName: 'Ben', role })
    await syncAll(pcs, id)
  }
  await letIn('editor')
  const block = { type: 'Task', name: 'Letter', content: 'one' }
  const made = await ask<{ id: string }>(ben, 'POST', `/blocks?libraryId=${id}`, block)
  await ask(ben, 'PATCH', `/blocks/${made.id}`, { content: 'two' })
  await syncAll(pcs, id)
  const history = async () => {
    const versions = await ask<BlockVersion[]>(ben, 'GET', `/blocks/${made.id}/versions`)
    return versions.map(({ content }) => content)
  }

  const members = await ask<{ memberId: string; name: string }[]>(
    ana,
    'GET',
    `/libraries/${id}/members`,
  )
  const { memberId } = members.find(({ name }) => name === 'Ben')!
  await ask(ana, 'POST', `/libraries/${id}/members/${memberId}/remove`)
  await syncAll(pcs, id)
  assert.deepEqual(
    [await bell(ana), await bell(ben)].map((items) => items.map(({ code }) => code)),
    [['removal-share'], ['removed']],
  )
  await letIn('reader')
  assert.deepEqual([await bell(ana), await bell(ben)], [[], []])
  assert.deepEqual(await history(), ['two', 'one'])
  const libraries = await ask<Library[]>(ben, 'GET', '/libraries')
  assert.equal(libraries.find((library) => library.id === id)?.role, 'reader')
})
