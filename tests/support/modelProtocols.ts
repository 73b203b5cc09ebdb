/** How the providers write an answer of a model: in one piece, streamed, and refused. */
import type { ModelServerRequest, ModelUsage } from './modelServer.ts'

type Call = { name: string; input: object; id: string }

/**
 * What the test decides about the ending. Without `usage`, three protocols leave the counts out,
 * while Anthropic's writes zeros.
 */
type End = {
  model: string
  finish: 'stop' | 'length' | 'filter' | 'refusal' | 'calls'
  usage: ModelUsage | null
}

/** The pieces of one streamed answer, each ready to be written. */
type Writer = {
  /**
   * Comes first, then `text` and `call` in any mix, then `end` once. Some writers number their
   * items as they go, so the pieces have to be sent in the order they were made.
   */
  start(): string
  text(text: string): string
  call(call: Call): string
  end(): string
}

export type ModelProtocol = {
  /**
   * Matches the end of the path only, so any base address may stand before it. Gemini's needs the
   * query string too.
   */
  path: RegExp
  isStreamed(request: ModelServerRequest): boolean
  whole(text: string, calls: Call[], end: End): object
  stream(end: End): Writer
  error(status: number, message: string): object
}

export function protocolFor(path: string): ModelProtocol | undefined {
  // The protocols are declared further down; that works because they are read at the call, not
  // while the module loads. An unknown path gives undefined.
  return [chatCompletions, responses, messages, gemini].find((each) => each.path.test(path))
}

/** One event, named where the protocol names its events. */
function event(data: object, name?: string): string {
  // The blank line ends the event. JSON escapes line breaks inside strings, so one `data:` line is
  // enough for any text.
  return `${name ? `event: ${name}\n` : ''}data: ${JSON.stringify(data)}\n\n`
}

const chatCompletions: ModelProtocol = {
  path: /\/chat\/completions$/,
  isStreamed: ({ body }) => body.stream === true,
  whole: (text, calls, end) => ({
    id: 'answer',
    object: 'chat.completion',
    created: 0,
    model: end.model,
    choices: [
      {
        index: 0,
        message: {
          role: 'assistant',
          ...chatText(text, end),
          ...(calls.length > 0 && { tool_calls: calls.map(chatCall) }),
        },
        finish_reason: CHAT_FINISH[end.finish],
      },
    ],
    ...(end.usage && { usage: chatUsage(end.usage) }),
  }),
  stream(end) {
    // Numbers the tool calls of this one answer: 0 for the first, 1 for the second. Text doesn't
    // count here.
    let calls = 0
    // `choice` is spread last, so it replaces the empty delta or the null finish reason where it
    // brings its own.
    const chunk = (choice: object, more: object = {}) =>
      event({
        id: 'answer',
        object: 'chat.completion.chunk',
        created: 0,
        model: end.model,
        choices: [{ index: 0, delta: {}, finish_reason: null, ...choice }],
        ...more,
      })
    return {
      start: () => chunk({ delta: { role: 'assistant', content: '' } }),
      text: (text) => chunk({ delta: chatText(text, end) }),
      call(call) {
        const index = calls++
        return chunk({ delta: { tool_calls: [{ index, ...chatCall(call) }] } })
      },
      // The usage has an event of its own with no choices, after the one with the finish reason.
      // `[DONE]` is no JSON, so it is written without `event`.
      end: () =>
        chunk({ finish_reason: CHAT_FINISH[end.finish] }) +
        (end.usage ? event({ id: 'answer', choices: [], usage: chatUsage(end.usage) }) : '') +
        'data: [DONE]\n\n',
    }
  },
  error: (status, message) => ({ error: { message, type: 'error', param: null, code: status } }),
}

/**
 * A refusal ends like any answer; only the `refusal` field from `chatText` tells it apart.
 */
const CHAT_FINISH = {
  stop: 'stop',
  length: 'length',
  filter: 'content_filter',
  refusal: 'stop',
  calls: 'tool_calls',
}

const chatText = (text: string, { finish }: End) =>
  finish === 'refusal' ? { refusal: text } : { content: text }

/**
 * The arguments are JSON as a string, not an object. A streamed call carries them all in one
 * chunk.
 */
function chatCall({ name, input, id }: Call) {
  return { id, type: 'function', function: { name, arguments: JSON.stringify(input) } }
}

function chatUsage({ input, output }: ModelUsage) {
  return { prompt_tokens: input, completion_tokens: output, total_tokens: input + output }
}

/** OpenAI's own protocol. */
const responses: ModelProtocol = {
  path: /\/responses$/,
  isStreamed: ({ body }) => body.stream === true,
  // Empty text gives no message item at all, so an answer of calls alone holds nothing but calls.
  whole: (text, calls, end) =>
    openAiResponse(end, [
      ...(text === '' ? [] : [openAiMessage(text, end)]),
      ...calls.map(openAiCall),
    ]),
  stream(end) {
    // The state of one answer: the text of the open message, the next free output index, and
    // whether a message is open. Text, a call and text again get the indexes 0, 1 and 2.
    let text = ''
    let items = 0
    let isWriting = false
    const send = (type: string, fields: object) => event({ type, ...fields }, type)
    // Closes the open message with its full text, and writes nothing if none is open. `items - 1`
    // is that message's index, as no other item begins before it is closed.
    const endText = () => {
      if (!isWriting) return ''
      isWriting = false
      const item = openAiMessage(text, end)
      return send('response.output_item.done', { output_index: items - 1, item })
    }
    return {
      start: () =>
        send('response.created', {
          response: { id: 'answer', object: 'response', created_at: 0, model: end.model },
        }),
      // The first piece opens a message and takes an index; later pieces go on with the same one
      // until a call or the end closes it.
      text(piece) {
        let head = ''
        if (!isWriting) {
          isWriting = true
          text = ''
          const item = { ...openAiMessage('', end), status: 'in_progress', content: [] }
          head = send('response.output_item.added', { output_index: items++, item })
        }
        text += piece
        const place = { item_id: 'message', output_index: items - 1, content_index: 0 }
        const type = end.finish === 'refusal' ? 'refusal' : 'output_text'
        return head + send(`response.${type}.delta`, { ...place, delta: piece })
      },
      // The open message must be closed before the call takes its index, or `endText` would name
      // the call's index. The item begins with empty arguments, gets them in one delta and is then
      // repeated whole.
      call(call) {
        const before = endText()
        const item = openAiCall(call)
        const place = { output_index: items++ }
        const begun = { ...item, status: 'in_progress', arguments: '' }
        return (
          before +
          send('response.output_item.added', { ...place, item: begun }) +
          send('response.function_call_arguments.delta', {
            ...place,
            item_id: item.id,
            delta: item.arguments,
          }) +
          send('response.output_item.done', { ...place, item })
        )
      },
      // The last event has an empty `output`, so a reader has to gather the items from the events
      // before it.
      end: () =>
        endText() +
        send(isWhole(end) ? 'response.completed' : 'response.incomplete', {
          response: openAiResponse(end, []),
        }),
    }
  },
  error: (status, message) => ({
    error: { message, type: 'invalid_request_error', param: null, code: String(status) },
  }),
}

/**
 * A refusal counts as whole: it is a finished message with other content. Only the length limit
 * and the filter cut an answer short.
 */
const isWhole = ({ finish }: End) => finish !== 'length' && finish !== 'filter'

function openAiResponse(end: End, output: object[]) {
  const reason = end.finish === 'length' ? 'max_output_tokens' : 'content_filter'
  return {
    id: 'answer',
    object: 'response',
    created_at: 0,
    model: end.model,
    status: isWhole(end) ? 'completed' : 'incomplete',
    incomplete_details: isWhole(end) ? null : { reason },
    error: null,
    output,
    ...(end.usage && {
      usage: { input_tokens: end.usage.input, output_tokens: end.usage.output },
    }),
  }
}

function openAiMessage(text: string, { finish }: End) {
  return {
    type: 'message',
    id: 'message',
    role: 'assistant',
    status: 'completed',
    content: [
      finish === 'refusal'
        ? { type: 'refusal', refusal: text }
        : { type: 'output_text', text, annotations: [] },
    ],
  }
}

/**
 * Two ids: `call_id` is the call's own, while the item's has a prefix. With the id "7" the item is
 * "item_7", and the argument deltas refer to that.
 */
function openAiCall({ name, input, id }: Call) {
  return {
    type: 'function_call',
    id: `item_${id}`,
    call_id: id,
    name,
    arguments: JSON.stringify(input),
    status: 'completed',
  }
}

/** Anthropic's. */
const messages: ModelProtocol = {
  path: /\/messages$/,
  isStreamed: ({ body }) => body.stream === true,
  whole: (text, calls, end) => ({
    ...anthropicMessage(end),
    content: [...(text === '' ? [] : [{ type: 'text', text }]), ...calls.map(anthropicCall)],
    stop_reason: ANTHROPIC_FINISH[end.finish],
    usage: { input_tokens: end.usage?.input ?? 0, output_tokens: end.usage?.output ?? 0 },
  }),
  stream(end) {
    // Counts the content blocks, text and calls alike, so `blocks - 1` is the open text block.
    // Unlike with OpenAI's items, closing one needs no text, only its index.
    let blocks = 0
    let isWriting = false
    const send = (type: string, fields: object) => event({ type, ...fields }, type)
    const endText = () => {
      if (!isWriting) return ''
      isWriting = false
      return send('content_block_stop', { index: blocks - 1 })
    }
    return {
      // Only the input is counted at the start; the output count follows in `message_delta`.
      start: () =>
        send('message_start', {
          message: {
            ...anthropicMessage(end),
            content: [],
            stop_reason: null,
            usage: { input_tokens: end.usage?.input ?? 0, output_tokens: 0 },
          },
        }),
      text(text) {
        let head = ''
        if (!isWriting) {
          isWriting = true
          const block = { type: 'text', text: '' }
          head = send('content_block_start', { index: blocks++, content_block: block })
        }
        const delta = { type: 'text_delta', text }
        return head + send('content_block_delta', { index: blocks - 1, delta })
      },
      // The block starts with an empty input, since the real one follows as a piece of JSON text.
      // It is closed at once, so `endText` never has to deal with calls.
      call(call) {
        const before = endText()
        const index = blocks++
        const delta = { type: 'input_json_delta', partial_json: JSON.stringify(call.input) }
        return (
          before +
          send('content_block_start', {
            index,
            content_block: { ...anthropicCall(call), input: {} },
          }) +
          send('content_block_delta', { index, delta }) +
          send('content_block_stop', { index })
        )
      },
      end: () =>
        endText() +
        send('message_delta', {
          delta: { stop_reason: ANTHROPIC_FINISH[end.finish], stop_sequence: null },
          usage: { output_tokens: end.usage?.output ?? 0 },
        }) +
        send('message_stop', {}),
    }
  },
  error: (status, message) => ({
    type: 'error',
    error: { type: status === 529 ? 'overloaded_error' : 'authentication_error', message },
  }),
}

/**
 * The filter and a refusal look the same to the reader here.
 */
const ANTHROPIC_FINISH = {
  stop: 'end_turn',
  length: 'max_tokens',
  filter: 'refusal',
  refusal: 'refusal',
  calls: 'tool_use',
}

/**
 * What a whole answer and the start of a stream share. Both add their own content, stop reason and
 * usage.
 */
function anthropicMessage({ model }: End) {
  return { type: 'message', id: 'answer', role: 'assistant', model, stop_sequence: null }
}

function anthropicCall({ name, input, id }: Call) {
  return { type: 'tool_use', id, name, input }
}

/** It refuses what it reads, before it writes a word. */
const geminiRefusal = (usage: ModelUsage | null) => ({
  promptFeedback: { blockReason: 'PROHIBITED_CONTENT' },
  ...geminiUsage(usage),
})

const gemini: ModelProtocol = {
  path: /:(generateContent|streamGenerateContent\?alt=sse)$/,
  // The body doesn't say whether to stream; the method name in the path does.
  isStreamed: ({ path }) => path.includes(':stream'),
  // A refusal drops the text and the calls, and has no candidates.
  whole: (text, calls, end) =>
    end.finish === 'refusal'
      ? geminiRefusal(end.usage)
      : geminiAnswer(
          [...(text === '' ? [] : [{ text }]), ...calls.map(geminiCall)],
          GEMINI_FINISH[end.finish],
          end.usage,
        ),
  // Needs no counters, as each event is an answer by itself. Nothing is written at the start, and
  // the text of a refusal is left out: the refusal itself comes with `end`.
  stream: (end) => ({
    start: () => '',
    text: (text) => (end.finish === 'refusal' ? '' : event(geminiAnswer([{ text }]))),
    call: (call) => event(geminiAnswer([geminiCall(call)])),
    end: () =>
      event(
        end.finish === 'refusal'
          ? geminiRefusal(end.usage)
          : geminiAnswer([], GEMINI_FINISH[end.finish], end.usage),
      ),
  }),
  error: (status, message) => ({ error: { code: status, message, status: 'UNAVAILABLE' } }),
}

/**
 * Has no entry for a refusal, so check for that before looking here, as both readers do. Calls end
 * with the same reason as plain text.
 */
const GEMINI_FINISH = { stop: 'STOP', length: 'MAX_TOKENS', filter: 'SAFETY', calls: 'STOP' }

function geminiAnswer(parts: object[], finishReason?: string, usage?: ModelUsage | null) {
  return {
    candidates: [{ content: { role: 'model', parts }, ...(finishReason && { finishReason }) }],
    ...geminiUsage(usage),
  }
}

/**
 * Without usage it gives null or undefined, and spreading either adds no field. With 12 in and 5
 * out the total is 17.
 */
function geminiUsage(usage: ModelUsage | null | undefined) {
  return (
    usage && {
      usageMetadata: {
        promptTokenCount: usage.input,
        candidatesTokenCount: usage.output,
        totalTokenCount: usage.input + usage.output,
      },
    }
  )
}

/**
 * The id of the call is left out, and the arguments stay an object instead of becoming JSON text.
 */
function geminiCall({ name, input }: Call) {
  return { functionCall: { name, args: input } }
}
