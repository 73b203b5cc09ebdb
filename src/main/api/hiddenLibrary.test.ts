import assert from 'node:assert/strict'
import { test } from 'node:test'
import { exportText, fillLibrary } from '../bundles/testBundles.ts'
import { createBlock } from '../library/blocks/blocks.ts'
import { createPrompt } from '../library/prompts/prompts.ts'
import { createLibrary, updateLibrary } from '../storage/libraries.ts'
import { updateSettings } from '../storage/settings.ts'
import { isRendererOnlyRoute } from './accessRules.ts'
import { ROUTES } from './routes/all.ts'
import { openTestApi } from './testApi.ts'

const OUTPUT = { content: 'X', aiTool: 'Chat', aiModel: 'm' }
const CODE = { name: 'X', description: '', tags: [], saveMode: 'dynamic' }
const MOVE = { libraryId: 'local', folderId: null }

/** A body that each route takes, by the end of its path. */
const BODIES: [RegExp, object][] = [
  [/\/from-code$/, { ...CODE, code: '{"brindlewickFormat":"blocks/v1","blocks":[]}' }],
  [/^PUT \/skills/, { skillMd: '---\nname: x\ndescription: X\n---\n' }],
  [/\/copy$/, { folderId: null }],
  [/\/move$/, MOVE],
  [/\/expected-outputs$/, OUTPUT],
  [/^PATCH \/notes|\/notes$/, { content: 'X' }],
  [/^PATCH/, { name: 'X' }],
]

test('to AI apps, a library that is off for them is one that doesn’t exist, by every route', async (t) => {
  const api = await openTestApi(t)
  updateSettings({ externalAccess: 'full' })
  const library = createLibrary({ name: 'Hidden' })
  const { block, gone, skill } = fillLibrary(library.id)
  updateLibrary(library.id, { settings: { aiAppAccess: 'off' } })
  const stored = async () => ({ ...JSON.parse(await exportText(library.id)), exportedAt: null })
  const before = await stored()
  const idIn = (list: string) => before[list][0].id
  const ids: Record<string, string> = {
    ...{ blocks: block.id, raters: block.id, prompts: skill.id, skills: skill.id },
    ...{
      'recently-deleted': gone.id,
      libraries: library.id,
      'expected-outputs': idIn('expectedOutputs'),
    },
    ...{ folders: idIn('folders'), variables: idIn('variables'), notes: idIn('notes') },
  }
  const versionId = before.promptVersions.find(
    ({ promptId }: { promptId: string }) => promptId === skill.id,
  ).id
  const ask = async (route: string, id: string) => {
    const path = route
      .replace(':id', id)
      .replace(':entityType', 'block')
      .replace(':versionId', versionId)
      .replace(':fileId', idIn('skillFiles'))
    const sent = BODIES.find(([pattern]) => pattern.test(route))?.[1] ?? {}
    const hasBody = !/^(GET|DELETE)/.test(route)
    const { status, body } = await api.call('mcp', path, hasBody ? sent : undefined)
    return { status, text: JSON.stringify(body).replaceAll(id, 'ID') }
  }

  for (const { method, path } of ROUTES) {
    if (isRendererOnlyRoute(method, path) || path === '/workspace/export') continue
    const route = `${method} ${path}`
    if (path.includes(':id')) {
      const unknown = await ask(route, 'unknown')
      assert.notEqual(unknown.status, 400, `${route}: ${unknown.text}`)
      assert.deepEqual(await ask(route, ids[path.split('/')[1]!]!), unknown, route)
    } else if (method === 'GET') {
      const { text } = await ask(route, 'unknown')
      for (const told of ['Hidden', ...Object.values(ids)]) assert.ok(!text.includes(told), route)
    }
  }

  const item = { name: 'Mine', tags: [] }
  const own = {
    blocks: createBlock({ ...item, type: 'Role', content: 'x' }).id,
    prompts: createPrompt({ ...item, description: '', saveMode: 'static', staticText: 'x' }).id,
  }
  for (const [kind, id] of Object.entries(own)) {
    const into = { libraryId: library.id, folderId: null }
    const { message } = await api.call('mcp', `POST /${kind}/${id}/move`, into)
    assert.equal(message, 'Library not found', kind)
  }
  const whole = await api.call('mcp', `GET /workspace/export?libraryId=${library.id}`)
  assert.equal(whole.message, 'Library not found')
  assert.deepEqual(await stored(), before)
})
