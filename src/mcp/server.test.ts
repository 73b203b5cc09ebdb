// Needs a process of its own: its back end stops and starts again.
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { ToolListChangedNotificationSchema } from '@modelcontextprotocol/sdk/types.js'
import { buildAgentProgram } from '../../scripts/build.js'
import { root } from '../../scripts/setup.js'
import { startApiServer } from '../main/api/server.ts'
import { openTestApi, type TestApi } from '../main/api/testApi.ts'
import { regenerateExternalApiToken } from '../main/api/tokens.ts'
import { dataFolder } from '../main/dataFolder.ts'
import { createBlock, getBlocks } from '../main/library/blocks/blocks.ts'
import { updateSettings } from '../main/storage/settings.ts'
import { mcpToolsFor } from '../shared/chat/tools/outsideTools.ts'

await buildAgentProgram()

async function connect(t: TestContext, { port }: TestApi, name = 'a-client') {
  const client = new Client({ name, version: '1' })
  t.after(() => client.close())
  await client.connect(
    new StdioClientTransport({
      command: process.execPath,
      args: [join(root, 'mcp', 'server.js')],
      env: {
        ...(process.env as Record<string, string>),
        BRINDLEWICK_API_PORT: String(port),
        BRINDLEWICK_USER_DATA_DIR: dataFolder(),
      },
    }),
  )
  return client
}

const newBlock = (name: string) => ({
  name: 'create_block',
  arguments: { type: 'Role', name, content: 'You edit.' },
})
const textOf = ({ content }: Awaited<ReturnType<Client['callTool']>>) =>
  (content as { text: string }[])[0].text

test('AI apps get the tools that the person allows, and hear when that changes', async (t) => {
  const api = await openTestApi(t)
  const [one, two] = await Promise.all([connect(t, api), connect(t, api, 'Другой')])
  const offered = async () => (await one.listTools()).tools.map(({ name }) => name)
  const allowed = (access: 'off' | 'read-only' | 'full') =>
    mcpToolsFor(access).map(({ name }) => name)
  assert.deepEqual(await offered(), allowed('full'))
  await Promise.all([one.callTool(newBlock('A')), two.callTool(newBlock('B'))])
  assert.deepEqual(
    getBlocks()
      .map(({ name }) => name)
      .sort(),
    ['A', 'B'],
  )

  // As some of them write that there are no arguments.
  for (const none of [null, '', 'null', '{}']) {
    const answer = await one.callTool({ name: 'get_config', arguments: none as never })
    assert.match(textOf(answer), /blockTypes/)
  }
  const cut = { name: 'list_blocks', arguments: '{"query": "A' as never }
  await assert.rejects(one.callTool(cut), /expected record, received string/)

  updateSettings({ externalAccess: 'read-only' })
  const told = once(toEmitter(one), 'changed')
  const refused = await one.callTool(newBlock('C'))
  assert.equal(refused.isError, true)
  assert.match(textOf(refused), /read-only for connected apps/)
  await told
  assert.deepEqual(await offered(), allowed('read-only'))
  updateSettings({ externalAccess: 'off' })
  assert.deepEqual(await offered(), allowed('off'))
  assert.match(textOf(await two.callTool({ name: 'list_blocks' })), /turned off/)

  const wrong = await two.callTool({ name: 'get_block', arguments: {} })
  assert.match(textOf(wrong), /→ at id/)
  const folder = await two.callTool({ name: 'create_folder', arguments: { name: 'New' } })
  assert.match(textOf(folder), /→ at parentId\nSend parentId: null for none\.$/)
})

test('a large attachment arrives, and one that is too large is refused in words', async (t) => {
  const api = await openTestApi(t)
  // Each test has a data folder of its own, and this process has written its token before.
  regenerateExternalApiToken()
  const client = await connect(t, api)
  const { id } = createBlock({ type: 'Role', name: 'A', content: '' })
  const attach = (megabytes: number) =>
    client.callTool({
      name: 'create_expected_output',
      arguments: {
        ...{ entityType: 'block', entityId: id, aiTool: 'a', aiModel: 'b' },
        attachment: {
          ...{ filename: 'a.txt', mimeType: 'text/plain' },
          dataBase64: 'QUFB'.repeat((megabytes * 1024 * 1024) / 3),
        },
      },
    })
  assert.equal((await attach(9)).isError, undefined)
  const refused = await attach(30)
  assert.equal(refused.isError, true)
  assert.match(textOf(refused), /^This call is too long: Brindlewick takes up to 35 MB at once\./)
  assert.equal((await client.callTool(newBlock('After'))).isError, undefined)
})

test('a connection outlives the application, and a new token', async (t) => {
  const api = await openTestApi(t)
  const client = await connect(t, api)
  const { server } = api.api
  server.close()
  server.closeAllConnections()
  await once(server, 'close')
  const waiting = client.callTool(newBlock('Late'))
  const again = await startApiServer(api.port)
  t.after(() => again.server.close())
  regenerateExternalApiToken()
  assert.equal((await waiting).isError, undefined)
  assert.equal(getBlocks()[0].name, 'Late')
  again.server.closeAllConnections()
})

function toEmitter(client: Client): EventTarget {
  const target = new EventTarget()
  client.setNotificationHandler(ToolListChangedNotificationSchema, () => {
    target.dispatchEvent(new Event('changed'))
  })
  return target
}
