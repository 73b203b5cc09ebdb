import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Library, Prompt } from '../../shared/items.ts'
import type { ItemsChangeResult } from '../../shared/schemas/itemChanges.ts'
import type { SkillFileWithText, StoredSkill } from '../../shared/schemas/skills.ts'
import { openTestApi, type TestApi } from './testApi.ts'

const BLOCK = { type: 'Task', name: 'a', content: 'old' }
const TEXT = { name: 'p', description: '', tags: [], saveMode: 'static', staticText: 'old' }

type Refusal = { error: { code: string; changed?: string[]; stored?: object } }

async function create<Item = { id: string }>({ call }: TestApi, path: string, body: object) {
  const answer = await call<Item>('renderer', `POST ${path}`, body)
  assert.equal(answer.status, 201, answer.message)
  return answer.body
}

test('a save leaves alone what others have changed, and is refused where both have', async (t) => {
  const api = await openTestApi(t)
  const { call } = api
  const block = await create(api, '/blocks', BLOCK)
  const variable = { name: 'v', value: 'old' }
  const folder = { name: 'old', parentId: null }

  for (const [path, item, field, other] of [
    ['/blocks', block, 'content', { name: 'b' }],
    ['/prompts', await create(api, '/prompts', TEXT), 'staticText', { description: 'd' }],
    ['/variables', await create(api, '/variables', variable), 'value', { name: 'w' }],
    ['/folders', await create(api, '/folders', folder), 'name', { parentId: null }],
    [
      '/notes',
      await create(api, `/blocks/${block.id}/notes`, { content: 'old' }),
      'content',
      { author: 'Ada' },
    ],
  ] as const) {
    const route = `PATCH ${path}/${item.id}`
    await call('mcp', route, { [field]: 'theirs' })
    const both = await call('renderer', route, { ...other, began: item })
    assert.partialDeepStrictEqual(both.body, { ...other, [field]: 'theirs' }, path)

    const yours = { [field]: 'yours' }
    const refused = await call<Refusal>('renderer', route, { ...yours, began: item })
    const stored = { [field]: 'theirs' }
    assert.equal(refused.status, 409)
    assert.partialDeepStrictEqual(refused.body.error, {
      code: 'CHANGED_MEANWHILE',
      changed: [field],
      stored,
    })
    const again = await call('renderer', route, { ...yours, began: { ...item, ...stored } })
    assert.partialDeepStrictEqual(again.body, { ...other, [field]: 'yours' }, path)
  }
})

test('files of a Skill that others have added stay, each under its own id', async (t) => {
  const api = await openTestApi(t)
  const skill = { name: 's' }
  const text = { path: 'a.md', text: 'old' }
  const { id } = await create<Prompt>(api, '/prompts', {
    ...TEXT,
    kind: 'skill',
    skill,
    files: [text],
  })
  const files = async () =>
    (await api.call<SkillFileWithText[]>('renderer', `GET /prompts/${id}/files?withText=1`)).body
  const [first] = await files()

  const route = `PATCH /prompts/${id}`
  await api.call('mcp', route, {
    files: [text, { path: 'b.md', text: 'theirs' }],
    skill: { ...skill, license: 'MIT' },
  })
  const began = { files: [text], skill }
  const renamed = [{ id: first?.id, path: 'c.md', text: 'old' }]
  const answer = await api.call<Prompt>('renderer', route, {
    files: renamed,
    skill: { name: 't' },
    began,
  })
  assert.deepEqual(answer.body.skill, { name: 't', license: 'MIT' })
  assert.deepEqual(
    (await files()).map(({ id, path, text }) => [id === first?.id, path, text]),
    [
      [false, 'b.md', 'theirs'],
      [true, 'c.md', 'old'],
    ],
  )
})

test('a SKILL.md changes what differs from the one that its writer read', async (t) => {
  const api = await openTestApi(t)
  const md = (license: string, text: string) =>
    `---\nname: s\ndescription: d\nlicense: ${license}\n---\n\n${text}\n`
  const { id } = await create(api, '/skills', { skillMd: md('MIT', 'old') })
  const route = `/skills/${id}`
  const began = (await api.call<StoredSkill>('mcp', `GET ${route}`)).body
  await api.call('renderer', `PATCH /prompts/${id}`, { name: 'Mine', staticText: 'mine' })

  const update = (skillMd: string) => api.call<Refusal>('mcp', `PUT ${route}`, { skillMd, began })
  assert.equal((await update(md('Apache', 'old'))).status, 200)
  const refused = await update(md('MIT', 'theirs'))
  assert.deepEqual(refused.body.error.stored, { staticText: 'mine' })
  const stored = (await api.call<Prompt>('mcp', `GET /prompts/${id}`)).body
  assert.partialDeepStrictEqual(stored, {
    name: 'Mine',
    staticText: 'mine',
    skill: { license: 'Apache' },
  })
})

test('what has gone to another library meanwhile is saved there only by who knows it', async (t) => {
  const api = await openTestApi(t)
  const team = await create<Library>(api, '/libraries', { name: 'Team' })
  const block = await create(api, '/blocks', BLOCK)
  const items = [{ entityType: 'block', id: block.id }]
  const change = { type: 'move', folderId: null, libraryId: team.id }
  await api.call('renderer', 'POST /items/change', { items, change })

  const save = (libraryId: string) =>
    api.call<Refusal>('renderer', `PATCH /blocks/${block.id}`, {
      content: 'mine',
      began: { ...block, libraryId },
    })
  const seen = items.map((item) => ({ ...item, libraryId: 'local' }))
  const deletion = { items: seen, change: { type: 'delete' } }
  const answer = await api.call<ItemsChangeResult>('renderer', 'POST /items/change', deletion)
  assert.equal(answer.body.failed[0]?.code, 'MOVED_MEANWHILE')
  const refused = await save('local')
  assert.equal(refused.status, 409)
  assert.partialDeepStrictEqual(refused.body.error, { code: 'MOVED_MEANWHILE', libraryId: team.id })
  assert.equal((await save(team.id)).status, 200)
})
