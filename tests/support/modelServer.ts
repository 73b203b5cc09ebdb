/**
 * A server that answers like a provider of models, from a list of prepared answers. It
 * speaks the OpenAI chat protocol, which also serves as the person's own server, and those
 * of the other providers. To play with it by hand, run this file:
 *
 *   node scripts/run.js tests/support/modelServer.ts 11434
 */
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import { type ModelProtocol, protocolFor } from './modelProtocols.ts'

/** What the model does, in order. */
type ModelStep =
  | string
  | { call: string; input: object; id?: string }
  /** Milliseconds, or something to wait for. */
  | { wait: number | Promise<unknown> }

export type ModelAnswer = {
  says?: ModelStep[]
  /**
   * Tool calls have a finish of their own; without any of these it is "stop". With a refusal, what it
   * says is that it won't.
   */
  finish?: 'length' | 'filter' | 'refusal'
  /** Null: the server tells none. */
  usage?: ModelUsage | null
  /** Refuses the request with this status, in the words of the provider. */
  status?: number
  message?: string
  headers?: Record<string, string>
  /**
   * After what it says, the line is dropped, or the answer just ends, or nothing more ever
   * comes.
   */
  ends?: 'dropped' | 'early' | 'never'
  /** Also where a stream was asked for. */
  inOnePiece?: true
}

export type ModelUsage = { input: number; output: number }

export type ModelServerRequest = {
  path: string
  headers: IncomingMessage['headers']
  // biome-ignore lint/suspicious/noExplicitAny: tests look into it as they like
  body: any
  /** Fulfilled when the line has closed, by whichever side. */
  closed: Promise<unknown>
}

export type ModelServer = {
  /** The base address of its API, to be saved as the person's own server. */
  address: string
  port: number
  /** Every request for an answer, in order. */
  requests: ModelServerRequest[]
  /** Answers to come, in order; a text stands for an answer that says it. */
  play(...answers: (ModelAnswer | string)[]): void
  close(): Promise<void>
}

type Options = {
  port?: number
  host?: string
  /** Whoever doesn't carry it is refused. */
  token?: string
  /** Answers when nothing is left to play. */
  otherwise?: (request: ModelServerRequest) => ModelAnswer | string
}

const DEFAULT_USAGE: ModelUsage = { input: 12, output: 5 }

export async function startModelServer(options: Options = {}): Promise<ModelServer> {
  const { token, otherwise = () => 'OK' } = options
  const requests: ModelServerRequest[] = []
  const answers: (ModelAnswer | string)[] = []

  const server = createServer(async (request, response) => {
    const path = request.url ?? ''
    if (path === '/health') return response.end('{"status":"ok"}')
    const protocol = protocolFor(path)
    if (!protocol) return response.writeHead(404).end('Not found')
    const text = Buffer.concat(await request.toArray()).toString()
    const asked = {
      path,
      headers: request.headers,
      body: JSON.parse(text),
      closed: once(response, 'close'),
    }
    if (token && request.headers.authorization !== `Bearer ${token}`) {
      return refuse(response, protocol, { status: 401, message: 'Invalid API key' })
    }
    requests.push(asked)
    const next = answers.shift() ?? otherwise(asked)
    const answer = typeof next === 'string' ? { says: [next] } : next
    if (answer.status) return refuse(response, protocol, answer)
    await write(response, protocol, asked, answer)
  })
  server.listen(options.port ?? 0, options.host ?? '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo

  return {
    address: `http://127.0.0.1:${port}/v1`,
    port,
    requests,
    play: (...next) => void answers.push(...next),
    async close() {
      server.close()
      server.closeAllConnections()
      await once(server, 'close')
    },
  }
}

function refuse(response: ServerResponse, protocol: ModelProtocol, answer: ModelAnswer) {
  const { status = 500, message = 'Something went wrong', headers } = answer
  response.writeHead(status, { 'Content-Type': 'application/json', ...headers })
  response.end(JSON.stringify(protocol.error(status, message)))
}

async function write(
  response: ServerResponse,
  protocol: ModelProtocol,
  asked: ModelServerRequest,
  answer: ModelAnswer,
) {
  const { says = [], usage = DEFAULT_USAGE, ends } = answer
  const calls = says.filter((step) => typeof step === 'object' && 'call' in step)
  const finish = answer.finish ?? (calls.length > 0 ? 'calls' : 'stop')
  const end = { model: 'stand-in', finish, usage } as const
  const streamed = !answer.inOnePiece && protocol.isStreamed(asked)
  const writer = protocol.stream(end)

  if (streamed) {
    response.writeHead(200, { 'Content-Type': 'text/event-stream' })
    response.write(writer.start())
  }
  let text = ''
  for (const step of says) {
    if (typeof step === 'object' && 'wait' in step) {
      await (typeof step.wait === 'number' ? wait(step.wait) : step.wait)
    } else if (streamed) {
      response.write(typeof step === 'string' ? writer.text(step) : writer.call(toCall(step)))
    } else if (typeof step === 'string') {
      text += step
    }
  }

  const whole = JSON.stringify(protocol.whole(text, calls.map(toCall), end))
  if (!streamed) response.writeHead(200, { 'Content-Type': 'application/json' })
  if (ends === 'never') return
  if (ends) {
    if (!streamed) response.write(whole.slice(0, whole.length / 2))
    if (ends === 'early') return response.end()
    // What was written has to arrive before the line drops.
    await wait(20)
    return response.destroy()
  }
  response.end(streamed ? writer.end() : whole)
}

let callCount = 0

function toCall({ call, input, id }: Extract<ModelStep, { call: string }>) {
  callCount += 1
  return { name: call, input, id: id ?? `call_${callCount}` }
}

if (import.meta.main) {
  const { address } = await startModelServer({
    port: Number(process.argv[2] ?? 0),
    otherwise: ({ body }) => {
      const [last] = body.messages?.slice(-1) ?? []
      const words = `You wrote:\n\n${last?.content ?? '(nothing)'}`.split(/(?<= )/)
      return { says: words.flatMap((word) => [word, { wait: 30 }]) }
    },
  })
  console.log(`An OpenAI-compatible server answers at ${address}`)
}
