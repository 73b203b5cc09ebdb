import { Ban, CircleAlert, CircleCheck } from 'lucide-react'
import type { ApprovalDecision, ChatToolCall } from '../../../shared/chat/chats.ts'
import { Spinner } from '../../foundation/controls/Spinner.tsx'
import type { LiveToolLine } from '../session/liveReply.ts'
import { ApprovalCard } from './ApprovalCard.tsx'

interface ToolCallLinesProps {
  tools: readonly LiveToolLine[]
  onOpen: (kind: 'block' | 'prompt', id: string) => void
  onAnswer: (approvalId: string, decision: ApprovalDecision) => void
}

/** What a reply did in the library, does now, or wants to do. */
export function ToolCallLines({ tools, onOpen, onAnswer }: ToolCallLinesProps) {
  return (
    <ul aria-label="Done in your library" className="flex flex-col gap-1.5 text-text-3">
      {tools.map(({ callId, call, approval }) => (
        <li key={callId}>
          {approval ? (
            <ApprovalCard approval={approval} onAnswer={onAnswer} />
          ) : call ? (
            <ToolCallLine call={call} onOpen={onOpen} />
          ) : (
            <span className="flex items-center gap-2">
              <Spinner />
              Working…
            </span>
          )}
        </li>
      ))}
    </ul>
  )
}

interface ToolCallLineProps {
  call: ChatToolCall
  onOpen: ToolCallLinesProps['onOpen']
}

function ToolCallLine({ call, onOpen }: ToolCallLineProps) {
  const { label, ok, error, item } = call
  return (
    <div className="flex gap-2">
      <Mark call={call} />
      <p className="max-h-47 min-w-0 overflow-y-auto wrap-anywhere">
        <span className="whitespace-pre-wrap text-text-2">{label}</span>
        {!ok && error && `. ${error}`}
        {item && item.kind !== 'folder' && (
          <>
            {' '}
            <button
              type="button"
              aria-label={`Open ${item.name}`}
              className="cursor-pointer rounded-chip font-medium text-accent hover:underline"
              onClick={() => onOpen(item.kind === 'block' ? 'block' : 'prompt', item.id)}
            >
              Open
            </button>
          </>
        )}
      </p>
    </div>
  )
}

function Mark({ call: { ok, declined } }: { call: ChatToolCall }) {
  const place = 'mt-0.5 shrink-0'
  if (ok) return <CircleCheck aria-hidden className={`${place} text-accent`} />
  if (declined) return <Ban aria-hidden className={place} />
  return <CircleAlert aria-hidden className={`${place} text-danger`} />
}
