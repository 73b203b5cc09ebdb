import { Download, MessageSquare } from 'lucide-react'
import type { RefObject } from 'react'
import type { AiProviderChoice } from '../../../shared/ai/providers.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { EmptyState } from '../../foundation/controls/EmptyState.tsx'
import { SkillNote } from '../skills/SkillNote.tsx'
import type { SkillChoice } from '../skills/skillChoices.ts'
import { ChatComposer } from './ChatComposer.tsx'
import { ChatHeader } from './ChatHeader.tsx'
import { ChatMessages, type ChatMessagesProps } from './ChatMessages.tsx'

interface ChatConversationProps extends Omit<ChatMessagesProps, 'focusMessageBox'> {
  /** Null until it is known what is set up. */
  providers: readonly AiProviderChoice[] | null
  hasLocalModel: boolean
  skills: readonly SkillChoice[]
  messageBox: RefObject<HTMLTextAreaElement | null>
  onSend: () => void
  onOpenAiSettings: () => void
  onOpenAccessSettings: () => void
}

/** The open chat, or the beginning of a new one. */
export function ChatConversation(props: ChatConversationProps) {
  const { providers, hasLocalModel, skills, messageBox, onSend, ...rest } = props
  const { onOpenAiSettings, onOpenAccessSettings, ...messages } = rest
  const { chat } = messages
  if (!providers) return <p className="p-5 text-text-3">Loading…</p>
  // What was said before can be read without any.
  if (providers.length === 0 && chat.activeId === null) {
    return (
      <EmptyState
        icon={<MessageSquare aria-hidden />}
        title="Set up AI to start chatting"
        action={
          <Button size="sm" onClick={onOpenAiSettings}>
            <Download aria-hidden />
            Download the free local model
          </Button>
        }
      >
        Download the free local model to chat on this computer, with no account or API key. You can
        also add your own API key from an AI provider in the same place.
      </EmptyState>
    )
  }
  const focusMessageBox = () => messageBox.current?.focus()
  return (
    <div className="flex h-full flex-col">
      <ChatHeader
        chat={chat}
        providers={providers}
        skills={skills}
        onOpenAccessSettings={onOpenAccessSettings}
        onGetLocalModel={hasLocalModel ? undefined : onOpenAiSettings}
        focusMessageBox={focusMessageBox}
      />
      <ChatMessages {...messages} focusMessageBox={focusMessageBox} />
      <SkillNote key={chat.skillId} chat={chat} skills={skills} />
      <ChatComposer chat={chat} skills={skills} messageBox={messageBox} onSend={onSend} />
    </div>
  )
}
