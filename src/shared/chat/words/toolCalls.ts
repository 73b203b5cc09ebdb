/** The lines that tell the person, and later the model, what the tools of a reply did. */
import { cutText } from '../../cutText.ts'
import { parseJson } from '../../json/parseJson.ts'
import type { ApprovalRequest, ChatToolCall, ToolItemKind } from '../chats.ts'
import type { Known, LibraryTool, ToolResult } from '../tools/tool.ts'
import { argumentsOf } from './arguments.ts'
import { CHAT_TOOL_INFO, chatToolInfo, GUIDE_TOOL } from './toolInfo.ts'

type LineWords = { done: string; kind?: ToolItemKind }

export function describeToolCall(
  tool: Pick<LibraryTool, 'name' | 'line'>,
  input: unknown,
  result: ToolResult,
  known: Known = () => null,
): ChatToolCall {
  const { name } = tool
  const words = name === GUIDE_TOOL.name ? GUIDE_TOOL.line : chatToolInfo(name)?.line
  if (result.isError) {
    const label = `Couldn't ${words?.failed ?? 'use a tool'}`
    // What stands below tells the model how to go on, and may be a whole text.
    const [error = ''] = result.text.split('\n')
    return { name, label, ok: false, error, item: null }
  }
  const { done, kind }: LineWords = words ?? { done: 'Used a tool' }
  const answer = parseJson(result.text)
  const found = itemOf(answer, kind ?? argumentsOf(input).itemType)
  const label = tool.line?.(input, answer, done, known) ?? usualLine(done, found)
  return { name, label, ok: true, error: null, item: found }
}

export function declinedToolCall(name: string, request: ApprovalRequest): ChatToolCall {
  const label = `Not allowed: ${request.action}`
  return { name, label, ok: false, error: null, item: null, declined: true }
}

/** Those that changed the library. */
export function changesMade(calls: readonly ChatToolCall[]): ChatToolCall[] {
  return calls.filter(({ ok, name }) => ok && chatToolInfo(name)?.ask)
}

/** Tells the model in later turns what its calls did; empty when they did nothing. */
export function toolCallsNote(calls: readonly ChatToolCall[]): string {
  const lines = calls
    .filter(({ ok }) => ok)
    .map(({ label, item }) => (item ? `${label} (${item.kind} id ${item.id})` : label))
    .map(shortLine)
  return lines.length > 0 ? `${TOOL_CALLS_NOTE_START}${lines.join('; ')}]` : ''
}

/** It goes with every later message. The person has all of it in the chat. */
const MAX_LINE_CHARS = 2000

/** The former value of a variable may be long, and of several lines. */
function shortLine(line: string): string {
  const isCut = line.length > MAX_LINE_CHARS
  const short = isCut ? `${cutText(line, MAX_LINE_CHARS)}…` : line
  // The note is one line, by which `COPIED_NOTE` knows it.
  const told = /[\r\n]/.test(short) ? JSON.stringify(short).slice(1, -1) : short
  return isCut ? `${told} (cut short: the person can copy all of it from this chat)` : told
}

export const TOOL_CALLS_NOTE_START = '[Done in Brindlewick: '
/** On a line of its own, as it is told: what is only quoted stays. */
const COPIED_NOTE = /(?:\n\n)?^\[Done in Brindlewick: .*\][ \t]*$/gm
/** True also where the model only speaks of what it did earlier. */
const NOTHING_CHANGED =
  'I have changed nothing in your library this time. If I should, ask me again.'

/**
 * A model reads these notes at the end of its earlier turns, and may write one itself in place of calling a
 * tool. Neither the person nor its next turn may take that for done.
 */
export function withoutCopiedNotes(text: string, calls: readonly ChatToolCall[]): string {
  const notes = text.match(COPIED_NOTE)
  if (!notes) return text
  const words = text.replace(COPIED_NOTE, '').trim()
  const tellsChange = Object.values(CHAT_TOOL_INFO).some(
    ({ ask, line }) => ask && notes.some((note) => note.includes(` ${line.done}`)),
  )
  if (changesMade(calls).length > 0 || (words !== '' && !tellsChange)) return words
  return `${words}\n\n${NOTHING_CHANGED}`.trim()
}

function usualLine(done: string, item: ChatToolCall['item']): string {
  if (!item) return done
  return done.endsWith(' to') ? `${done} "${item.name}"` : `${done} ${item.kind} "${item.name}"`
}

function itemOf(answer: unknown, kind: unknown): ChatToolCall['item'] {
  const { id, name } = argumentsOf(answer)
  const isItem = typeof id === 'string' && typeof name === 'string'
  return isItem && isToolItemKind(kind) ? { kind, id, name } : null
}

function isToolItemKind(kind: unknown): kind is ToolItemKind {
  return kind === 'block' || kind === 'prompt' || kind === 'folder'
}
