import { FilePlus2, Play, Undo2 } from 'lucide-react'
import { memo, useMemo } from 'react'
import { AI_PROVIDERS, LOCAL_AI_PROVIDER } from '../../../shared/ai/providers.ts'
import type { ApprovalDecision, ChatMessage } from '../../../shared/chat/chats.ts'
import { modelNameToShow } from '../../assist/modelNames.ts'
import { ProviderName } from '../../assist/models/ProviderName.tsx'
import { useAiAssist } from '../../assist/useAiAssist.tsx'
import { Button } from '../../foundation/controls/Button.tsx'
import { CopyLabel } from '../../foundation/controls/CopyLabel.tsx'
import { Spinner } from '../../foundation/controls/Spinner.tsx'
import { Hint } from '../../foundation/controls/Tooltip.tsx'
import { useCopied } from '../../foundation/useCopied.ts'
import { MarkdownDocumentView } from '../../markdown/MarkdownDocumentView.tsx'
import type { LiveToolLine } from '../session/liveReply.ts'
import { omittedMessagesNote } from '../texts/chatTexts.ts'
import { findBlocksCode } from '../texts/findBlocksCode.ts'
import { ToolCallLines } from './ToolCallLines.tsx'

export interface MessageActions {
  onRetry: (messageId: string) => void
  onAnswer: (approvalId: string, decision: ApprovalDecision) => void
  /** Tells whether it got to the clipboard. */
  onCopy: (message: ChatMessage) => Promise<boolean>
  onOpenItem: (kind: 'block' | 'prompt', id: string) => void
  onSaveAsPrompt: (code: string) => void
}

interface MessageViewProps extends MessageActions {
  message: ChatMessage
  /** What a prompt that was run is called; null when it is gone. */
  ranName: string | null
  streaming: boolean
  summarizing: boolean
  canRetry: boolean
  omittedMessages: number
  /** Of the reply that is being written. */
  liveTools: readonly LiveToolLine[] | null
}

/** Drawn anew only when the message itself changes: another one may be growing below it. */
export const MessageView = memo((props: MessageViewProps) =>
  props.message.role === 'user' ? <OwnMessage {...props} /> : <Reply {...props} />,
)

function OwnMessage({ message, ranName, onCopy }: MessageViewProps) {
  const { content, promptId } = message
  return (
    // biome-ignore lint/a11y/useSemanticElements: one message of many is no section of its own
    <div role="group" aria-label="Your message" className="group flex flex-col items-end gap-1">
      {promptId && (
        <p className="flex max-w-full items-center gap-1.5 text-caption text-text-3 select-none">
          <Play aria-hidden className="size-3" />
          <span dir="auto" className="truncate">
            Ran {ranName ?? 'a saved prompt'}
          </span>
        </p>
      )}
      <div className="flex w-full flex-row-reverse items-end gap-1">
        <p
          dir="auto"
          className="max-w-[85%] rounded-dialog bg-press px-3.5 py-2.5 text-body wrap-anywhere whitespace-pre-wrap"
        >
          {content}
        </p>
        <div className="shrink-0 opacity-0 group-hover:opacity-100 focus-within:opacity-100 pointer-coarse:opacity-100">
          <CopyButton message={message} onCopy={onCopy} />
        </div>
      </div>
    </div>
  )
}

function Reply(props: MessageViewProps) {
  const { message, streaming, summarizing, canRetry, omittedMessages, liveTools } = props
  const { onRetry, onAnswer, onCopy, onOpenItem, onSaveAsPrompt } = props
  const { id, content, status, error, toolCalls } = message
  const tools: readonly LiveToolLine[] =
    liveTools ?? toolCalls.map((call, index) => ({ callId: `${index}`, name: call.name, call }))
  const isAsking = tools.some(({ approval }) => approval)
  const isWorking = tools.some(({ call }) => call === null)
  const code = useMemo(() => (streaming ? null : findBlocksCode(content)), [streaming, content])

  return (
    <article
      aria-label="Reply"
      aria-busy={streaming && !isAsking}
      className="flex flex-col gap-2.5"
    >
      {omittedMessages > 0 && (
        <p className="text-caption text-text-3">{omittedMessagesNote(omittedMessages)}</p>
      )}
      {tools.length > 0 && <ToolCallLines tools={tools} onOpen={onOpenItem} onAnswer={onAnswer} />}
      {content !== '' ? (
        <MarkdownDocumentView text={content} isReply className="text-body" />
      ) : (
        streaming &&
        !isWorking && (
          <p className="flex items-center gap-2 text-text-3">
            <Spinner />
            {summarizing ? 'Summarizing earlier messages…' : 'Writing…'}
          </p>
        )
      )}
      {!streaming && status === 'failed' && (
        <p role="alert" className="wrap-anywhere text-danger">
          {error || "The reply couldn't finish."}
        </p>
      )}
      {!streaming && status === 'stopped' && (
        <p className="text-text-3 select-none">
          {content !== '' || tools.length > 0 ? 'Stopped.' : 'Stopped before any reply came.'}
        </p>
      )}
      <footer className="flex flex-wrap items-center gap-x-2.5 gap-y-1 text-caption text-text-3 select-none">
        <Writer message={message} />
        {!streaming && content !== '' && <CopyButton message={message} onCopy={onCopy} />}
        {code && (
          <Hint text="Opens this prompt on Build, where you name it and save it.">
            <Button variant="ghost" size="row" onClick={() => onSaveAsPrompt(code)}>
              <FilePlus2 aria-hidden />
              Save as prompt
            </Button>
          </Hint>
        )}
        {canRetry && (
          <Button variant="outline" size="row" onClick={() => onRetry(id)}>
            <Undo2 aria-hidden />
            Try again
          </Button>
        )}
      </footer>
    </article>
  )
}

function Writer({ message: { provider, model } }: { message: ChatMessage }) {
  const local = useAiAssist()?.status?.local
  if (!provider) return null
  const name = modelNameToShow(provider, model, local)
  return (
    <span>
      <ProviderName label={AI_PROVIDERS[provider].label} local={provider === LOCAL_AI_PROVIDER} />
      {name && ` · ${name}`}
    </span>
  )
}

function CopyButton({ message, onCopy }: Pick<MessageViewProps, 'message' | 'onCopy'>) {
  const { copied, showCopied } = useCopied()
  return (
    <Button
      variant="ghost"
      size="row"
      onClick={async () => {
        if (await onCopy(message)) showCopied()
      }}
    >
      <CopyLabel copied={copied}>Copy</CopyLabel>
    </Button>
  )
}
