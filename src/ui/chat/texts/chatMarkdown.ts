import type { LocalModelStatus } from '../../../shared/ai/localModel.ts'
import type { ChatMessage, ChatToolCall } from '../../../shared/chat/chats.ts'
import { withClosedFence } from '../../../shared/markdown/withClosedFence.ts'
import { chatSpeaker, oneLine, UNTITLED_CHAT } from './chatTexts.ts'

interface DownloadedChat {
  title: string
  messages: readonly ChatMessage[]
  exportedAt: Date
  /** The computer's own without it. */
  timeZone?: string
  local: LocalModelStatus | undefined
}

/** A chat as a Markdown file. */
export function chatToMarkdown({
  title,
  messages,
  exportedAt,
  timeZone,
  local,
}: DownloadedChat): string {
  const downloadedOn = formatWhen(exportedAt, timeZone)
  const parts = [
    `# ${oneLine(title) || UNTITLED_CHAT}`,
    `*Downloaded from Brindlewick${downloadedOn && ` on ${downloadedOn}`}*`,
  ]
  if (messages.length === 0) parts.push('*No messages yet.*')
  for (const message of messages) {
    const when = formatWhen(message.createdAt, timeZone)
    parts.push('---', `## ${chatSpeaker(message, local)}`)
    if (when) parts.push(`*${when}*`)
    if (message.toolCalls.length > 0) parts.push(message.toolCalls.map(toolLine).join('\n'))
    if (message.content.trim() !== '') {
      parts.push(withClosedFence(message.content.trimEnd()))
    }
    parts.push(...endingOf(message))
  }
  return `${parts.join('\n\n')}\n`
}

function toolLine({ label, ok, error }: ChatToolCall): string {
  return `- ${oneLine(label)}${!ok && error ? `. ${oneLine(error)}` : ''}`
}

function endingOf({ role, status, error, content, toolCalls }: ChatMessage): string[] {
  if (role === 'user') return []
  if (status === 'failed') return [`> ${oneLine(error || "The reply couldn't finish.")}`]
  if (status !== 'stopped') return []
  const hasBegun = content.trim() !== '' || toolCalls.length > 0
  return [hasBegun ? '*Stopped.*' : '*Stopped before any reply came.*']
}

function formatWhen(value: Date | string, timeZone: string | undefined): string {
  const date = new Date(value)
  if (Number.isNaN(date.getTime())) return ''
  return date.toLocaleString('en-US', { dateStyle: 'medium', timeStyle: 'short', timeZone })
}
