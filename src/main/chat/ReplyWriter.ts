import type { TokenCounts } from '../../shared/ai/runs.ts'
import type { ChatToolCall } from '../../shared/chat/chats.ts'
import type { ChatStreamEvent } from '../../shared/chat/events.ts'
import type { FittedChatRequest } from '../../shared/chat/requests/fitChatRequest.ts'
import { chatTooLongMessage } from '../../shared/chat/requests/fitChatRequest.ts'
import { type ApiRequest, LibraryToolError } from '../../shared/chat/tools/tool.ts'
import { AppError } from '../../shared/errors.ts'
import type { Listener } from '../ai/listener.ts'
import { AiProviderError } from '../ai/providers/providerError.ts'
import type { TooLong } from '../ai/providers/tooLong.ts'
import type { ModelTool, StreamResult } from '../ai/requests.ts'
import { openGenerateStream } from '../ai/stream.ts'
import { TimeoutHold } from '../ai/timeouts.ts'
import { addCounts, type ReportedUsage, resolveTokenCounts } from '../library/aiRuns.ts'
import { errorKind } from '../log/log.ts'
import { approveChange } from './approvals.ts'
import { addChatLoadedTools } from './chats.ts'
import { itemsGivenTo } from './givenItems.ts'
import type { PreparedReply } from './prepare.ts'
import { summarizeEarlier } from './summarize.ts'

/** A refusal that speaks of tools: many models on the person's own servers can't call any. */
const TOOLS_REFUSED = /\b(?:tools?|tool[ _]?calls?|function[ _]?call(?:s|ing)?)\b/i

const READ_TOO_MUCH =
  'The model read more than it can hold at once, so the reply ended here. Ask for less at a time, or start a new chat.'

/** Lets the model write one reply, and keeps what has come of it, also when it fails. */
export class ReplyWriter {
  text = ''
  firstTextAt: number | null = null
  readonly calls: ChatToolCall[] = []
  /** Told of each call that has ended, before the person is. */
  onCall = () => {}
  onText = () => {}
  readonly #listener: Listener<ChatStreamEvent>
  readonly #api: ApiRequest
  readonly #hold = new TimeoutHold()
  #prepared: PreparedReply
  #tools: readonly ModelTool[]
  #areToolsRefused = false
  #isRefitted = false
  #request: FittedChatRequest
  #stream: ReturnType<typeof openGenerateStream>
  #summaryCounts: TokenCounts | null = null

  /** Fails at once when the provider can't be used. */
  constructor(prepared: PreparedReply, listener: Listener<ChatStreamEvent>, api: ApiRequest) {
    this.#prepared = prepared
    this.#listener = listener
    this.#api = api
    this.#request = prepared.request
    this.#tools = this.#buildTools()
    this.#stream = this.#open()
  }

  get omittedMessages(): number {
    return this.#request.omittedMessages
  }

  async write(): Promise<StreamResult> {
    await this.#summarize()
    for (;;) {
      try {
        return await this.#handOn()
      } catch (error) {
        if (!(error instanceof AiProviderError && (await this.#mend(error)))) throw error
      }
    }
  }

  /** Null when nothing was reported and nothing came. */
  countsWith(usage: ReportedUsage | undefined): TokenCounts | null {
    const { system, messages } = this.#request
    const user = messages.map(({ content }) => content).join('\n')
    const isCounted = usage !== undefined || this.text !== ''
    const counts = isCounted ? resolveTokenCounts(usage ?? {}, { system, user }, this.text) : null
    return addCounts(this.#summaryCounts, counts)
  }

  #open() {
    const tools = this.#tools
    const { provider, model, budget, tools: plan } = this.#prepared
    const { system, messages } = this.#request
    const signal = this.#listener.gone
    const request = { provider, model, system, messages, ...budget, signal }
    if (tools.length === 0) return openGenerateStream(request)
    const { maxSteps, activeTools } = plan ?? {}
    const timeoutHold = this.#hold
    return openGenerateStream({ ...request, tools, maxSteps, activeTools, timeoutHold })
  }

  #buildTools(): readonly ModelTool[] {
    const { chatId, tools } = this.#prepared
    const listener = this.#listener
    if (!tools) return []
    const request: ApiRequest = async (path, init) => {
      // What has begun is finished, but nothing more begins.
      if (init && listener.gone.aborted) {
        throw new LibraryToolError(0, 'The reply was stopped before this was done.')
      }
      return this.#api(path, init)
    }
    return tools.build(request, itemsGivenTo(chatId), {
      approve: (change) => approveChange(chatId, change, listener, this.#hold),
      onStart: (callId, name) => listener.send({ type: 'tool', callId, name, call: null }),
      onDone: (callId, call) => {
        this.calls.push(call)
        this.onCall()
        listener.send({ type: 'tool', callId, name: call.name, call })
      },
      onLoad: (names) => addChatLoadedTools(chatId, names),
    })
  }

  /** A long chat can do without its summary, so a failure ends only this step. */
  async #summarize() {
    const { summary, model, chatId } = this.#prepared
    if (!summary) return
    this.#listener.send({ type: 'status', status: 'summarizing' })
    try {
      const count = (counts: TokenCounts) => {
        this.#summaryCounts = addCounts(this.#summaryCounts, counts)
      }
      const request = await summarizeEarlier(summary, model, this.#listener.gone, count)
      if (!request) return
      this.#request = request
      this.#stream = this.#open()
    } catch (error) {
      // Its message may quote the chat.
      console.warn(
        `[Brindlewick API] Chat summary not written (chat ${chatId}): ${errorKind(error)}`,
      )
    }
  }

  async #handOn(): Promise<StreamResult> {
    const answer = this.#stream.run()
    for (;;) {
      const { done, value } = await answer.next()
      if (done) {
        // Some thoughts can be told apart only at the end.
        this.text = value.text
        return value
      }
      this.firstTextAt ??= performance.now()
      this.text += value
      this.onText()
      this.#listener.send({ type: 'delta', text: value })
    }
  }

  /** Whether the request can be made again, in another way. Each way is tried once. */
  async #mend(error: AiProviderError): Promise<boolean> {
    // Else the model's words or changes would be made twice.
    const isUntouched = this.text === '' && this.calls.length === 0
    if (error.tooLong) {
      if (!isUntouched) throw new AiProviderError(400, READ_TOO_MUCH, { usage: error.usage })
      await this.#refit(error.tooLong)
      return true
    }
    const isRefusal = TOOLS_REFUSED.test(error.message)
    if (!isUntouched || this.#tools.length === 0 || !isRefusal) return false
    this.#areToolsRefused = true
    this.#tools = []
    this.#stream = this.#open()
    return true
  }

  /** Leaves more of the earlier messages out, or folds them. */
  async #refit(told: TooLong) {
    const { provider, refit } = this.#prepared
    try {
      // What was told counts for the next message, too.
      this.#prepared = refit(told, this.#request)
    } catch (error) {
      if (error instanceof AppError) throw new AiProviderError(400, error.message)
      throw error
    }
    if (this.#isRefitted) throw new AiProviderError(400, chatTooLongMessage(provider))
    this.#isRefitted = true
    this.#request = this.#prepared.request
    this.#tools = this.#areToolsRefused ? [] : this.#buildTools()
    this.#stream = this.#open()
    await this.#summarize()
  }
}
