/**
 * The program that an AI app starts to work on the library: the same tools as in our chat, over
 * standard input and output. What it prints is the protocol, so it prints nothing else.
 */
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js'
import {
  CallToolRequestParamsSchema,
  CallToolRequestSchema,
  ListToolsRequestSchema,
} from '@modelcontextprotocol/sdk/types.js'
import { z } from 'zod'
import { GivenItems } from '../shared/chat/tools/GivenItems.ts'
import { mcpToolsFor } from '../shared/chat/tools/outsideTools.ts'
import { type ApiRequest, checkInput, refusal, type ToolResult } from '../shared/chat/tools/tool.ts'
import { parseJson } from '../shared/json/parseJson.ts'
import { RECENTLY_DELETED_DAYS } from '../shared/libraries.ts'
import { type ClientAccess, Connection, VERSION } from './connection.ts'
import { wholeMessages } from './wholeMessages.ts'

/** What no single tool tells: how they go together, and what comes after one of them. */
const INSTRUCTIONS = `Brindlewick is the person's own library of prompts for AI models, on this computer. Blocks are parts that several prompts share: a dynamic prompt is made of blocks and follows them, a static one has a text of its own.
To use a prompt, find it with search, get its text with resolve_prompt, then do what the text says.
A text may hold {{name}}: the variable of that name fills it, or with runtime true the person does, each time. Without such a variable, the braces stay.
The text of a block or an ordinary prompt is Markdown: outside of code, \\* stands for * and \\_ for _. Write the sign alone where you put it into a file; resolve_prompt has done so.
Deleted blocks and prompts can't be restored with these tools. The person can do it for ${RECENTLY_DELETED_DAYS} days, in Brindlewick under Archive → Recently deleted. Deleted variables, notes, expected outputs and folders are gone for good.`

const connection = new Connection()
const givenItems = new GivenItems()
const server = new Server(
  { name: 'brindlewick', title: 'Brindlewick', version: VERSION },
  { capabilities: { tools: { listChanged: true } }, instructions: INSTRUCTIONS },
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

const callSchema = CallToolRequestSchema.extend({
  params: CallToolRequestParamsSchema.extend({
    arguments: z.preprocess(readArguments, CallToolRequestParamsSchema.shape.arguments),
  }),
})

server.setRequestHandler(callSchema, async ({ params }) => {
  const { text, isError, note } = await call(params.name, params.arguments ?? {})
  const olderNote = isError ? await connection.olderNote() : null
  if (isError || listed === null) void tellOfNewAccess()
  // Apart from the answer, which may be JSON.
  const texts = [olderNote ? `${text}\n\n${olderNote}` : text, ...(note ? [note] : [])]
  return { content: texts.map((text) => ({ type: 'text', text })), isError }
})

/** Some AI apps send null for no arguments, or hand on the text that their model wrote. */
function readArguments(given: unknown): unknown {
  const read = typeof given === 'string' ? parseJson(given || 'null') : given
  // A text that broke off is refused: without its arguments, a tool would do something else.
  return read === undefined ? given : (read ?? undefined)
}

async function call(name: string, given: unknown): Promise<ToolResult> {
  const tool = mcpToolsFor('full').find((tool) => tool.name === name)
  if (!tool) return refusal(`There is no tool called ${name}.`)
  const checked = checkInput(tool.input, given)
  if ('problem' in checked) return refusal(checked.problem)
  const request: ApiRequest = (path, init) => connection.request(path, init)
  return givenItems.begin(tool, checked.value, request).run((path) => connection.fetchBytes(path))
}

/** The person may change what AI apps may do at any time. */
async function tellOfNewAccess() {
  const access = await connection.access()
  if (access === null || access === listed) return
  listed = access
  await server.sendToolListChanged()
}

// Each message comes whole, so that the transport has no limit to watch.
const messages = wholeMessages(process.stdin, (answer) => process.stdout.write(answer))
await server.connect(
  new StdioServerTransport(messages, process.stdout, { maxBufferSize: Number.MAX_SAFE_INTEGER }),
)
