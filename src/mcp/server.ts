/**
 * The program that an AI app starts to work on the library: the same tools as in our chat, over
 * standard input and output. What it prints is the protocol, so it prints nothing else.
 */
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js'
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js'
import { z } from 'zod'
import { mcpToolsFor } from '../shared/chat/tools/outsideTools.ts'
import { refusal, runLibraryTool, type ToolResult } from '../shared/chat/tools/tool.ts'
import { type ClientAccess, Connection, VERSION } from './connection.ts'

const connection = new Connection()
const server = new Server(
  { name: 'brindlewick', title: 'Brindlewick', version: VERSION },
  { capabilities: { tools: { listChanged: true } } },
)

/** What the AI app was told that it may do. */
let listed: ClientAccess | null = null

server.setRequestHandler(ListToolsRequestSchema, async () => {
  connection.clientName = server.getClientVersion()?.name
  // AI apps ask once, at their start. Without an answer they get all tools: each says for
  // itself what stands in its way.
  listed = await connection.access()
  const tools = mcpToolsFor(listed ?? 'full').map(({ name, description, input }) => ({
    name,
    description,
    inputSchema: z.toJSONSchema(input, { target: 'draft-7', io: 'input' }) as { type: 'object' },
  }))
  return { tools }
})

server.setRequestHandler(CallToolRequestSchema, async ({ params }) => {
  const { text, isError } = await call(params.name, params.arguments ?? {})
  const note = isError ? await connection.olderNote() : null
  if (isError || listed === null) void tellOfNewAccess()
  return { content: [{ type: 'text', text: note ? `${text}\n\n${note}` : text }], isError }
})

async function call(name: string, given: unknown): Promise<ToolResult> {
  const tool = mcpToolsFor('full').find((tool) => tool.name === name)
  if (!tool) return refusal(`There is no tool called ${name}.`)
  const { data, error } = tool.input.safeParse(given)
  if (error) return refusal(z.prettifyError(error))
  return runLibraryTool(
    tool,
    data,
    (path, init) => connection.request(path, init),
    (path) => connection.fetchBytes(path),
  )
}

/** The person may change what AI apps may do at any time. */
async function tellOfNewAccess() {
  const access = await connection.access()
  if (access === null || access === listed) return
  listed = access
  await server.sendToolListChanged()
}

await server.connect(new StdioServerTransport())
