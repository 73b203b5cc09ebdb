import { SendHorizontal, Square } from 'lucide-react'
import { type KeyboardEvent, type RefObject, useId, useLayoutEffect, useRef, useState } from 'react'
import { Button } from '../../foundation/controls/Button.tsx'
import { cn } from '../../foundation/controls/cn.ts'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { isForOthers } from '../../foundation/controls/shortcutPress.ts'
import { BareTextarea } from '../../foundation/controls/Textarea.tsx'
import { waitingApprovals } from '../session/liveReply.ts'
import type { OpenChat } from '../session/useChatSession.ts'
import type { SkillChoice } from '../skills/skillChoices.ts'
import { UNTITLED_CHAT } from '../texts/chatTexts.ts'
import { SlashList } from './SlashList.tsx'
import { useSlashSkills } from './useSlashSkills.ts'

interface ChatComposerProps {
  chat: OpenChat
  skills: readonly SkillChoice[]
  messageBox: RefObject<HTMLTextAreaElement | null>
  /** Sends the draft, where it can be sent now. */
  onSend: () => void
}

/** Text and overlay must wrap at the same places. */
const TEXT_PLACE = 'px-3 pt-2.5 pb-1 text-body wrap-anywhere whitespace-pre-wrap'

export function ChatComposer({ chat, skills, messageBox, onSend }: ChatComposerProps) {
  const { session, draft, busy, error, live, liveTools } = chat
  const id = useId()
  const slash = useSlashSkills(chat, skills, messageBox)
  const { tokenLength, matches, active } = slash

  function takeKey(event: KeyboardEvent<HTMLTextAreaElement>) {
    if (isForOthers(event) || slash.takeKey(event)) return
    if (event.key !== 'Enter' || event.shiftKey) return
    event.preventDefault()
    onSend()
  }

  function readNews(): string {
    if (waitingApprovals(liveTools).length > 0) {
      return "The reply waits for your answer above: Allow or Don't allow the change."
    }
    if (live && waitingApprovals(live.tools).length > 0) {
      const title = chat.chats?.find(({ id }) => id === live.chatId)?.title || UNTITLED_CHAT
      return `The reply in “${title}” waits for your answer. Open that chat to allow the change or not.`
    }
    if (active) {
      return 'Choose a skill: Up and Down arrows to move, Enter to pick, Esc to close.'
    }
    return busy
      ? 'Writing a reply. You can type your next message now, then send it once the reply is done.'
      : ''
  }

  /** Read out as soon as it shows; empty while there is none. */
  const news = readNews()

  function act(run: () => void) {
    run()
    messageBox.current?.focus()
  }

  return (
    <div className="shrink-0 px-5 pb-3">
      <div className="relative mx-auto max-w-180">
        <FieldError className="mb-2 text-small">{error}</FieldError>
        {active && (
          <SlashList
            id={`${id}-skills`}
            skills={matches}
            active={active}
            onActivate={slash.setActiveIndex}
            onPick={slash.pick}
          />
        )}
        <div className="field flex flex-col rounded-card focus-within:border-accent focus-within:shadow-none">
          <div className="relative">
            {tokenLength > 0 && (
              <ColouredDraft draft={draft} tokenLength={tokenLength} box={messageBox} />
            )}
            <BareTextarea
              ref={messageBox}
              id={`${id}-message`}
              rows={1}
              aria-describedby={`${id}-help`}
              aria-haspopup="listbox"
              aria-controls={active && `${id}-skills`}
              aria-activedescendant={active && `${id}-skills-${active.id}`}
              value={draft}
              onChange={({ target }) => {
                slash.change(target.value, target.selectionStart)
                if (error) session.showError('')
              }}
              onSelect={({ currentTarget }) => slash.setCaret(currentTarget.selectionStart)}
              onKeyDown={takeKey}
              className={cn(
                'block field-sizing-content max-h-40 w-full resize-none bg-transparent outline-none',
                TEXT_PLACE,
                tokenLength > 0 && 'relative text-transparent caret-text',
              )}
            />
          </div>
          <div className="flex">
            {/* So a click beside the button goes into the text, too. */}
            <label htmlFor={`${id}-message`} className="flex-1 cursor-text">
              <span className="sr-only">Message</span>
            </label>
            <div className="p-2 pt-0">
              {busy ? (
                <Button variant="outline" size="sm" onClick={() => act(session.replies.stop)}>
                  <Square aria-hidden />
                  Stop
                </Button>
              ) : (
                <Button size="sm" disabled={draft.trim() === ''} onClick={() => act(onSend)}>
                  <SendHorizontal aria-hidden />
                  Send
                </Button>
              )}
            </div>
          </div>
        </div>
        <p id={`${id}-help`} className="mt-1.5 text-caption text-text-3">
          <span aria-live="polite">{news}</span>
          {news === '' && 'Enter sends. Shift+Enter starts a new line.'}
        </p>
      </div>
    </div>
  )
}

interface ColouredDraftProps {
  draft: string
  tokenLength: number
  box: RefObject<HTMLTextAreaElement | null>
}

/** The same text beneath the box, whose own is transparent: a text area has one colour only. */
function ColouredDraft({ draft, tokenLength, box }: ColouredDraftProps) {
  const overlay = useRef<HTMLDivElement>(null)
  const [scrollbarWidth, setScrollbarWidth] = useState(0)
  useLayoutEffect(() => {
    const area = box.current
    if (!area) return
    const follow = () => {
      if (overlay.current) overlay.current.scrollTop = area.scrollTop
    }
    setScrollbarWidth(Math.max(0, area.offsetWidth - area.clientWidth))
    follow()
    area.addEventListener('scroll', follow)
    return () => area.removeEventListener('scroll', follow)
  })
  return (
    <div
      ref={overlay}
      aria-hidden
      className={cn('pointer-events-none absolute inset-0 overflow-hidden', TEXT_PLACE)}
      style={{ paddingRight: `calc(0.75rem + ${scrollbarWidth}px)` }}
    >
      <span className="text-accent">{draft.slice(0, tokenLength)}</span>
      {draft.slice(tokenLength)}
      {'\u200B'}
    </div>
  )
}
