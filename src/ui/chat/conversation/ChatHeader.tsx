import { ChevronDown, HardDriveDownload, Info, LibraryBig, Lock } from 'lucide-react'
import { useId, useState } from 'react'
import {
  AI_PROVIDERS,
  type AiProviderChoice,
  LOCAL_AI_PROVIDER,
} from '../../../shared/ai/providers.ts'
import { AiModelPicker } from '../../assist/models/AiModelPicker.tsx'
import type { AiModelChoice } from '../../assist/models/modelChoice.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { cn } from '../../foundation/controls/cn.ts'
import { Hint } from '../../foundation/controls/Tooltip.tsx'
import { useSettings } from '../../foundation/state/useSettings.tsx'
import type { OpenChat } from '../session/useChatSession.ts'
import { SkillPicker } from '../skills/SkillPicker.tsx'
import { chosenSkill, type SkillChoice } from '../skills/skillChoices.ts'
import { draftAfterSkillChange } from '../skills/slashSkill.ts'
import {
  asksBeforeProviderSwitch,
  CHAT_MEMORY,
  chatProviderNotice,
  chatUsageLine,
  libraryAccessLine,
  UNTITLED_CHAT,
} from '../texts/chatTexts.ts'
import { ChatMemoryDialog } from './ChatMemoryDialog.tsx'
import { DownloadChatButton } from './DownloadChatButton.tsx'
import { SwitchQuestion } from './SwitchQuestion.tsx'

interface ChatHeaderProps {
  chat: OpenChat
  providers: readonly AiProviderChoice[]
  skills: readonly SkillChoice[]
  onOpenAccessSettings: () => void
  /** Absent where the local model is there, or nobody knows yet. */
  onGetLocalModel?: (() => void) | undefined
  focusMessageBox: () => void
}

/** In a narrow pane, the names need its room. */
const LABEL = 'text-caption text-text-3 @max-[560px]/chat:sr-only'

/** Names the open chat, and says what it follows and who answers it. */
export function ChatHeader(props: ChatHeaderProps) {
  const { chat, providers, skills, onOpenAccessSettings, onGetLocalModel, focusMessageBox } = props
  const { session, provider, model, skillId, busy, messages } = chat
  const [asked, setAsked] = useState<AiModelChoice | null>(null)
  const id = useId()
  const title = chat.title || UNTITLED_CHAT
  // A stored chat that couldn't be read has some, too.
  const isUnread = chat.activeId !== null && chat.conversation === null
  const mayHaveMessages = isUnread || messages.length > 0

  function choose(choice: AiModelChoice) {
    focusMessageBox()
    if (choice.provider === provider) {
      if (choice.model && choice.model !== model) void session.setModel(choice.model)
    } else if (asksBeforeProviderSwitch(provider, choice.provider, mayHaveMessages)) {
      setAsked(choice)
    } else {
      void session.setProvider(choice.provider, choice.model)
    }
  }

  function changeSkill(next: string | null) {
    focusMessageBox()
    const [from, to] = [skillId, next].map((id) => chosenSkill(id, skills))
    session.setDraft(draftAfterSkillChange(chat.draft, from ?? null, to ?? null))
    void session.setSkill(next)
  }

  return (
    <header className="shrink-0">
      <div className="@container/chat px-4 py-2">
        <div className="flex gap-2 @max-[640px]/chat:flex-col">
          <div className="flex min-w-0 flex-1 items-center gap-2 @min-[640px]/chat:min-w-72">
            <h2 dir="auto" title={title} className="min-w-14 flex-1 truncate font-semibold">
              {title}
            </h2>
            <DownloadChatButton chat={chat} />
            <span id={`${id}-skill`} className={LABEL}>
              Skill
            </span>
            <SkillPicker
              aria-labelledby={`${id}-skill`}
              skills={skills}
              value={skillId}
              onChange={changeSkill}
              disabled={busy}
            />
          </div>
          <div className="flex min-w-0 shrink-2 items-center gap-2">
            <label htmlFor={`${id}-model`} className={LABEL}>
              Model
            </label>
            <AiModelPicker
              id={`${id}-model`}
              options={withProvider(providers, chat)}
              value={{ provider, model }}
              onChange={choose}
              disabled={busy}
              className="@min-[640px]/chat:max-w-64 @max-[640px]/chat:flex-1"
            />
            {onGetLocalModel && (
              <Hint text="Download the free local model">
                <Button
                  variant="outline"
                  size="sm"
                  className="shrink-0 @max-[420px]/chat:hidden"
                  onClick={onGetLocalModel}
                >
                  <HardDriveDownload aria-hidden />
                  <span className="@max-[820px]/chat:sr-only">Download the free local model</span>
                </Button>
              </Hint>
            )}
          </div>
        </div>
      </div>
      <ChatNotice
        chat={chat}
        onOpenAccessSettings={onOpenAccessSettings}
        onGetLocalModel={onGetLocalModel}
      />
      <SwitchQuestion chat={chat} choice={asked} onClose={() => setAsked(null)} />
    </header>
  )
}

/** The chat's own provider stays in the list, also when it is no longer set up. */
function withProvider(
  providers: readonly AiProviderChoice[],
  { provider }: OpenChat,
): readonly AiProviderChoice[] {
  if (providers.some(({ id }) => id === provider)) return providers
  const label = `${AI_PROVIDERS[provider].label} (not set up)`
  return [...providers, { id: provider, label, models: [] }]
}

type ChatNoticeProps = Pick<ChatHeaderProps, 'chat' | 'onOpenAccessSettings' | 'onGetLocalModel'>

/** Where messages go, and behind it what they cost and what the chat may do in the library. */
function ChatNotice({ chat, onOpenAccessSettings, onGetLocalModel }: ChatNoticeProps) {
  const { provider, conversation } = chat
  const { externalAccess } = useSettings().settings
  const [isOpen, setOpen] = useState(false)
  const [isExplaining, setExplaining] = useState(false)
  const moreId = useId()
  const Mark = provider === LOCAL_AI_PROVIDER ? Lock : Info
  const access = libraryAccessLine(externalAccess, provider, conversation?.allowsAll ?? false)
  const usage = chatUsageLine(conversation?.usage ?? [])
  const link = 'cursor-pointer rounded-chip text-accent hover:underline'
  return (
    <div className="bg-chrome text-text-3">
      <button
        type="button"
        aria-expanded={isOpen}
        aria-controls={moreId}
        className="flex w-full cursor-pointer items-start gap-2 px-4 py-1.5 text-left hover:text-text-2"
        onClick={() => setOpen(!isOpen)}
      >
        <Mark aria-hidden className="mt-0.5 size-3.5 shrink-0" />
        <span dir="auto" className={cn('min-w-0 flex-1', !isOpen && 'truncate')}>
          {chatProviderNotice(provider)}
        </span>
        <span className="sr-only">{isOpen ? 'Show less' : 'Show more'}</span>
        <ChevronDown
          aria-hidden
          className={cn('mt-0.5 size-3.5 shrink-0', isOpen && 'rotate-180')}
        />
      </button>
      <div id={moreId} hidden={!isOpen} className="flex flex-col gap-1 px-4 pb-2">
        {access && (
          <p className="flex items-start gap-2">
            <LibraryBig aria-hidden className="mt-0.5 size-3.5 shrink-0" />
            <span>
              {access}{' '}
              <button type="button" className={link} onClick={onOpenAccessSettings}>
                Change
              </button>
            </span>
          </p>
        )}
        <p className="flex flex-wrap gap-x-3 pl-5.5">
          {usage && <span>{usage}</span>}
          <button type="button" className={link} onClick={() => setExplaining(true)}>
            {CHAT_MEMORY.title}
          </button>
          {onGetLocalModel && (
            <button type="button" className={link} onClick={onGetLocalModel}>
              Download the free local model
            </button>
          )}
        </p>
      </div>
      <ChatMemoryDialog open={isExplaining} onOpenChange={setExplaining} />
    </div>
  )
}
