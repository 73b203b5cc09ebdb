/** The lines that tell the person, and later the model, what the tools of a reply did. */
import { isPlainObject } from '../../isPlainObject.ts'
import { parseJson } from '../../json/parseJson.ts'
import { textsOf } from '../../json/textsOf.ts'
import { counted } from '../../text/counted.ts'
import type { ApprovalRequest, ChatToolCall } from '../chats.ts'
import type { ToolResult } from '../tools/tool.ts'
import { argumentsOf, givenText, type ToolArguments } from './arguments.ts'
import { chatToolInfo, GUIDE_TOOL } from './toolInfo.ts'

type Line = Pick<ChatToolCall, 'label' | 'item'>

export function describeToolCall(name: string, input: unknown, result: ToolResult): ChatToolCall {
  const words = name === GUIDE_TOOL.name ? GUIDE_TOOL.line : chatToolInfo(name)?.line
  if (result.isError) {
    const label = `Couldn't ${words?.failed ?? 'use a tool'}`
    return { name, label, ok: false, error: result.text, item: null }
  }
  const { label, item } = words
    ? lineOf(name, words, argumentsOf(input), parseJson(result.text))
    : { label: 'Used a tool', item: null }
  return { name, label, ok: true, error: null, item }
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
  return lines.length > 0 ? `${TOOL_CALLS_NOTE_START}${lines.join('; ')}]` : ''
}

export const TOOL_CALLS_NOTE_START = '[Done in Brindlewick: '

function lineOf(
  tool: string,
  { done, kind }: { done: string; kind?: 'block' | 'prompt' | 'folder' },
  args: ToolArguments,
  result: unknown,
): Line {
  const found = itemOf(result)
  const quoted = found ? ` "${found.name}"` : ''
  const itemType = args.itemType === 'prompt' ? 'prompt' : 'block'
  switch (tool) {
    case GUIDE_TOOL.name:
      return { label: done + searchedFor(args.question), item: null }
    case 'search':
      return { label: done + searchedFor(args.query), item: null }
    case 'add_tags':
    case 'remove_tags': {
      const tags = textsOf(args.tags).join(', ')
      const isNamed = found !== null && itemType === args.itemType
      return {
        label: `${done}${found ? ` ${itemType}${quoted}` : ''}${tags && `: ${tags}`}`,
        item: isNamed ? { kind: itemType, ...found } : null,
      }
    }
    case 'move_items_to_folder':
      return { label: movedMany(itemType, result), item: null }
    case 'save_skill':
    case 'update_skill':
      return { label: done + quoted, item: found && { kind: 'prompt', ...found } }
  }
  if (!kind || !found) return { label: done, item: null }
  const label = done.endsWith(' to') ? done + quoted : `${done} ${kind}${quoted}`
  return { label, item: { kind, ...found } }
}

function searchedFor(words: unknown): string {
  const given = givenText(words)
  return given ? ` for "${given.trim()}"` : ''
}

function movedMany(itemType: string, result: unknown): string {
  const { moved, refused } = argumentsOf(result)
  if (typeof moved !== 'number') return 'Moved'
  const left = Array.isArray(refused) ? refused.length : 0
  return `Moved ${counted(moved, itemType)}${left > 0 ? `, ${left} not moved` : ''}`
}

function itemOf(result: unknown): { id: string; name: string } | null {
  if (!isPlainObject(result)) return null
  const { id, name } = result
  return typeof id === 'string' && typeof name === 'string' ? { id, name } : null
}
