import { ShieldQuestionMark } from 'lucide-react'
import { useId } from 'react'
import type { ApprovalDecision } from '../../../shared/chat/chats.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { Hint } from '../../foundation/controls/Tooltip.tsx'
import type { WaitingApproval } from '../session/liveReply.ts'
import { ChangeView } from './ChangeView.tsx'

interface ApprovalCardProps {
  approval: WaitingApproval
  onAnswer: (approvalId: string, decision: ApprovalDecision) => void
}

/**
 * Where they don't fit, the list itself says that there are more: nothing may be overlooked. That
 * line takes no room, or all would move under a click when it goes.
 */
const CHANGES = `mt-2 flex min-h-0 flex-col gap-1.5 overflow-y-auto rounded-row border bg-card px-2.5 py-1.5
  text-small text-text-2 [container-type:scroll-state]
  after:pointer-events-none after:sticky after:-bottom-1.5 after:-mx-2.5 after:hidden after:-mt-8 after:h-6.5 after:shrink-0 after:border-t after:bg-card
  after:px-2.5 after:py-0.5 after:font-medium after:text-ember after:content-['More_below']
  [@container_scroll-state(scrollable:bottom)]:after:block`

/** Asks about one change of the library before it is made. */
export function ApprovalCard({ approval, onAnswer }: ApprovalCardProps) {
  const { approvalId, request, answering } = approval
  const headingId = useId()
  const answer = (decision: ApprovalDecision) => () => onAnswer(approvalId, decision)

  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a look of its own
    <div
      role="group"
      aria-labelledby={headingId}
      data-approval-card
      className="flex max-h-[calc(100cqh-1rem)] max-w-140 flex-col rounded-card border border-ember-line bg-ember-tint/40 p-3.5"
    >
      <p id={headingId} className="flex items-center gap-1.5 text-text-3">
        <ShieldQuestionMark aria-hidden className="text-ember" />
        Allow this change to your library?
      </p>
      <p className="mt-1.5 font-medium wrap-anywhere text-text">{request.action}</p>
      {request.changes.length > 0 && (
        <dl className={CHANGES}>
          {request.changes.map((change, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a card never changes
            <ChangeView key={index} change={change} />
          ))}
        </dl>
      )}
      <div className="mt-3 flex shrink-0 flex-wrap gap-2">
        <Button size="sm" disabled={answering} onClick={answer('allow')}>
          Allow
        </Button>
        <Hint text="Allows this change and the rest of this chat's changes, until Brindlewick closes.">
          <Button variant="outline" size="sm" disabled={answering} onClick={answer('allowChat')}>
            Allow for this chat
          </Button>
        </Hint>
        <Button variant="outline" size="sm" disabled={answering} onClick={answer('deny')}>
          Don't allow
        </Button>
      </div>
    </div>
  )
}
