import { Fragment } from 'react'
import { LOCAL_AI_PROVIDER } from '../../../shared/ai/providers.ts'
import { useLatestCallback } from '../../foundation/useLatestCallback.ts'
import type { OpenChat } from '../session/useChatSession.ts'
import { DrawnFromEnd } from './DrawnFromEnd.tsx'
import { EarlierSummaryNote } from './EarlierSummaryNote.tsx'
import { useFollowedEnd } from './followEnd.ts'
import { type MessageActions, MessageView } from './MessageView.tsx'

export interface ChatMessagesProps extends Omit<MessageActions, 'onRetry' | 'onAnswer'> {
  chat: OpenChat
  focusMessageBox: () => void
  /** Of a prompt that was run. */
  ranName: (id: string) => string | null
}

const HINT =
  'Type a message below, or choose one of your prompts on the right and select Run in chat. To follow a skill, type / and pick one.'

/** The messages of the open chat. */
export function ChatMessages({ chat, focusMessageBox, ranName, ...given }: ChatMessagesProps) {
  const { session, messages, activeId, streamingId, busy, omitted } = chat
  const { list, content, noteScroll } = useFollowedEnd(activeId, messages)
  // Always the same, or every message would be drawn anew with each piece of the last.
  const onRetry = useLatestCallback((messageId: string) => {
    void session.replies.retry(messageId)
    focusMessageBox()
  })
  const onAnswer = useLatestCallback<Parameters<MessageActions['onAnswer']>, void>(
    (approvalId, decision) => {
      void session.replies.answerApproval(approvalId, decision)
      focusMessageBox()
    },
  )
  const actions = {
    onRetry,
    onAnswer,
    onCopy: useLatestCallback(given.onCopy),
    onOpenItem: useLatestCallback(given.onOpenItem),
    onSaveAsPrompt: useLatestCallback(given.onSaveAsPrompt),
  }
  // Only the local model gets a summary.
  const summary = chat.provider === LOCAL_AI_PROVIDER && chat.conversation?.earlierSummary

  return (
    <section
      ref={list}
      aria-label="Messages"
      data-messages
      onScroll={noteScroll}
      className="min-h-0 flex-1 overflow-y-auto px-3 [scrollbar-gutter:stable_both-edges] select-text [container-type:size]"
    >
      <div ref={content} className="mx-auto flex min-h-full max-w-180 flex-col gap-5 py-5">
        {chat.loading ? (
          <p className="text-text-3">Loading…</p>
        ) : messages.length === 0 ? (
          <p className="m-auto max-w-100 text-center text-balance text-text-3">{HINT}</p>
        ) : (
          <DrawnFromEnd
            key={activeId}
            items={messages}
            list={list}
            draw={(message, index) => {
              const { id, role, status, promptId } = message
              const isStreaming = id === streamingId
              const isLast = index === messages.length - 1
              return (
                <Fragment key={id}>
                  <MessageView
                    message={message}
                    ranName={promptId && ranName(promptId)}
                    streaming={isStreaming}
                    summarizing={isStreaming && chat.summarizing}
                    canRetry={!busy && isLast && role === 'assistant' && status !== 'complete'}
                    omittedMessages={omitted[id] ?? 0}
                    liveTools={isStreaming ? chat.liveTools : null}
                    {...actions}
                  />
                  {summary && summary.throughMessageId === id && (
                    <EarlierSummaryNote text={summary.text} />
                  )}
                </Fragment>
              )
            }}
          />
        )}
      </div>
    </section>
  )
}
