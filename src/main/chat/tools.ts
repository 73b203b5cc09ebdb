/** The tools that go with one reply of a chat, and what happens when its model calls them. */
import { isDeepStrictEqual } from 'node:util'
import { TOOL_USE_OVERHEAD_TOKENS } from '../../shared/ai/limits.ts'
import { type AiProviderId, LOCAL_AI_PROVIDER } from '../../shared/ai/providers.ts'
import { describeChange } from '../../shared/chat/cards/describeChange.ts'
import type { ApprovalRequest, ChatToolCall } from '../../shared/chat/chats.ts'
import {
  definitionTokens,
  loaderTool,
  type OfferedTool,
  offeredTool,
} from '../../shared/chat/offering/definitions.ts'
import {
  chatToolLoading,
  LOAD_TOOLS,
  loadTools,
  splitCoreTools,
} from '../../shared/chat/offering/loading.ts'
import {
  chatToolsOffered,
  offeredToolKinds,
  type ToolChoice,
} from '../../shared/chat/offering/offered.ts'
import type { GivenItems } from '../../shared/chat/tools/GivenItems.ts'
import {
  CHANGED_SINCE_ASKED,
  DECLINED_TOOL_RESULT,
  localToolResult,
  READ_IN_PART,
} from '../../shared/chat/tools/results.ts'
import { changesLibrary } from '../../shared/chat/tools/table.ts'
import {
  type ApiRequest,
  checkInput,
  type LibraryTool,
  LibraryToolError,
  refusal,
  type ToolResult,
} from '../../shared/chat/tools/tool.ts'
import { argumentsOf, givenText, searchedFor } from '../../shared/chat/words/arguments.ts'
import { declinedToolCall, describeToolCall } from '../../shared/chat/words/toolCalls.ts'
import { GUIDE_TOOL } from '../../shared/chat/words/toolInfo.ts'
import { textsOf } from '../../shared/json/textsOf.ts'
import type { ModelTool } from '../ai/requests.ts'
import { runGuideTool } from '../help/runGuideTool.ts'

const CHAT_TOOL_STEPS = { cloud: 10, local: 6 }

export type ChatToolPlan = {
  /** What the instructions tell the model about its tools. */
  kinds: { library: boolean; guides: boolean }
  /** What the definitions take of the model's context. */
  tokens: number
  maxSteps: number
  /** Asked before each step, where tools are loaded by name: those to send, in order. */
  activeTools?: () => string[]
  /** `given`: what the chat's model has been told of the library so far. */
  build: (request: ApiRequest, given: GivenItems, hooks: ChatToolHooks) => ModelTool[]
}

export type ChatToolHooks = {
  /** Whether the change may be made. Its description is worked out once. */
  approve: (change: ToolChange) => Promise<boolean>
  onStart: (callId: string, name: string) => void
  onDone: (callId: string, call: ChatToolCall) => void
  /** The model will go on using these, also in its next replies. */
  onLoad: (names: string[]) => void
}

type ToolChange = {
  callId: string
  name: string
  describe: () => Promise<ApprovalRequest>
}

type PlanInput = Omit<ToolChoice, 'local'> & {
  provider: AiProviderId
  model: string
  /** What the chat's model has loaded before. */
  loaded: readonly string[]
}

/** Null when there is no tool for this message. */
export function planChatTools(input: PlanInput): ChatToolPlan | null {
  const { provider, model } = input
  const local = provider === LOCAL_AI_PROVIDER
  const names = chatToolsOffered({ ...input, local })
  if (names.length === 0) return null

  const { core, more } = splitCoreTools(names)
  const loading = chatToolLoading(provider, model, more)
  const isLazy = loading === 'loader' || loading === 'deferred'
  const loaded = loading === 'loader' ? input.loaded.filter((name) => more.includes(name)) : []
  const sent = () => (isLazy ? [...core, LOAD_TOOLS, ...loaded] : names)
  const toolOf = (name: string) =>
    name === LOAD_TOOLS ? loaderTool(more) : offeredTool(name, local)

  const definitions = sent().map((name) => definitionTokens(toolOf(name), local))
  const overhead = local ? 0 : TOOL_USE_OVERHEAD_TOKENS
  return {
    kinds: offeredToolKinds(names),
    tokens: definitions.reduce((sum, tokens) => sum + tokens, overhead),
    maxSteps: local ? CHAT_TOOL_STEPS.local : CHAT_TOOL_STEPS.cloud,
    ...(loading === 'loader' && { activeTools: sent }),
    build(request, given, hooks) {
      const all = new Set([...sent(), ...more])
      return [...all].map((name) => {
        const tool = toolOf(name)
        if (name === LOAD_TOOLS) {
          return toModelTool(tool, async (input) => {
            const { found, text } = loadTools(textsOf(argumentsOf(input).names), more)
            if (loading === 'deferred') return { text, loads: found }
            const added = found.filter((name) => !loaded.includes(name))
            loaded.push(...added)
            if (added.length > 0) hooks.onLoad(added)
            return { text }
          })
        }
        const run = tool.library
          ? libraryRun(tool.library, local, request, given, hooks)
          : guideRun(local, hooks)
        const isDeferred = loading === 'deferred' && more.includes(name)
        return { ...toModelTool(tool, run), ...(isDeferred && { deferred: true }) }
      })
    },
  }
}

function toModelTool(
  { name, description, json, schema }: OfferedTool,
  run: ModelTool['run'],
): ModelTool {
  return {
    name,
    description,
    json,
    check(input) {
      const checked = checkInput(schema, input)
      return 'problem' in checked ? { problem: new Error(checked.problem) } : checked
    },
    run,
  }
}

/** What runs is the very value that the card described. */
function libraryRun(
  tool: LibraryTool,
  local: boolean,
  request: ApiRequest,
  given: GivenItems,
  hooks: ChatToolHooks,
): ModelTool['run'] {
  const { name } = tool
  return async (input, callId) => {
    const call = given.begin(tool, input, request)
    let described: Promise<ApprovalRequest> | null = null
    const describe = () => {
      described ??= describeChange(tool, input, call).then(async (card) => {
        await call.tryOut()
        return card
      })
      return described
    }
    const end = (result: ToolResult) => {
      hooks.onDone(callId, describeToolCall(tool, input, result, call.before))
      const { note, ...answer } = result
      const text = local ? localToolResult(name, input, answer.text) : answer.text
      if (local && !changesLibrary(tool)) given.noteRead(answer.text, text)
      return { ...answer, text: note ? `${text}\n\n${note}` : text }
    }
    try {
      if (given.losesUnread(input)) throw new LibraryToolError(400, READ_IN_PART)
      if (changesLibrary(tool) && !(await hooks.approve({ callId, name, describe }))) {
        hooks.onDone(callId, declinedToolCall(name, await describe()))
        return { text: DECLINED_TOOL_RESULT }
      }
      // A yes is for what the card said. What the same chat has changed since had cards of its own.
      const known = (id: string) => call.known(id) ?? call.before(id)
      const lookAgain = () => describeChange(tool, input, { request, known, shown: call.shown })
      const isSame = !described || isDeepStrictEqual(await described, await lookAgain())
      if (!isSame && call.isAlone) throw new LibraryToolError(409, CHANGED_SINCE_ASKED)
    } catch (error) {
      // Nobody is asked for what can't be saved.
      if (error instanceof LibraryToolError) return end(refusal(error.message))
      throw error
    }
    hooks.onStart(callId, name)
    return end(await call.run())
  }
}

function guideRun(local: boolean, hooks: ChatToolHooks): ModelTool['run'] {
  return async (input, callId) => {
    hooks.onStart(callId, GUIDE_TOOL.name)
    const result = await searchGuides(input, local)
    hooks.onDone(callId, describeToolCall(GUIDE_SEARCH, input, result))
    return result
  }
}

const GUIDE_SEARCH: Pick<LibraryTool, 'name' | 'line'> = {
  name: GUIDE_TOOL.name,
  line: (input, _result, done) => done + searchedFor(argumentsOf(input).question),
}

async function searchGuides(input: unknown, local: boolean): Promise<ToolResult> {
  const question = givenText(argumentsOf(input).question)
  if (question === null) return { text: 'Say what the question is.', isError: true }
  try {
    return { text: await runGuideTool(question, local ? 'local' : 'cloud') }
  } catch (error) {
    return { text: error instanceof Error ? error.message : String(error), isError: true }
  }
}
