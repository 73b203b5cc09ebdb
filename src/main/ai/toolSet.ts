import type { jsonSchema, ToolSet } from 'ai'
import type { ModelTool, StreamRequest, ToolAnswer } from './requests.ts'

/** The calls of one request. */
export class ToolCalls {
  readonly #ids = new Set<string>()
  readonly #running = new Set<Promise<unknown>>()

  /** Servers use an id again in a later step, and the earlier call would be taken for this one. */
  run(tool: ModelTool, value: unknown, givenId: string): Promise<ToolAnswer> {
    let id = givenId
    for (let repeat = 2; this.#ids.has(id); repeat++) id = `${givenId}-${repeat}`
    this.#ids.add(id)
    const answer = tool.run(value, id)
    this.#running.add(answer)
    return answer
  }

  /** Stopping a request doesn't stop what its tools have begun. */
  async ended() {
    await Promise.allSettled(this.#running)
  }
}

/** The tools in the form of the client library. */
export function toToolSet(
  { tools = [], provider }: StreamRequest,
  calls: ToolCalls,
  library: { jsonSchema: typeof jsonSchema },
): ToolSet {
  const isAnthropic = provider === 'anthropic'
  const set: ToolSet = {}
  for (const tool of tools) {
    set[tool.name] = {
      description: tool.description,
      inputSchema: library.jsonSchema(tool.json, {
        validate(input) {
          const checked = tool.check(input)
          return 'problem' in checked
            ? { success: false, error: checked.problem }
            : { success: true, value: checked.value }
        },
      }),
      execute: (value: unknown, { toolCallId }: { toolCallId: string }) =>
        calls.run(tool, value, toolCallId),
      toModelOutput: ({ output }: { output: ToolAnswer }) =>
        isAnthropic && output.loads?.length ? references(output.loads) : words(output),
      // The others have no such tools: they would get each in full at once.
      ...(isAnthropic &&
        tool.deferred && { providerOptions: { anthropic: { deferLoading: true } } }),
    }
  }
  return set
}

const words = ({ text, isError }: ToolAnswer) =>
  ({ type: isError ? 'error-text' : 'text', value: text }) as const

/** Makes Anthropic read the tools of these names. */
function references(names: readonly string[]) {
  const value = names.map((toolName) => ({
    type: 'custom' as const,
    providerOptions: { anthropic: { type: 'tool-reference', toolName } },
  }))
  return { type: 'content' as const, value }
}
