import { Pencil, Plus, Trash2 } from 'lucide-react'
import { memo, useEffect, useRef, useState } from 'react'
import { CHAT_TITLE_MAX, type ChatSummary } from '../../../shared/chat/chats.ts'
import { cutText } from '../../../shared/cutText.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { cn } from '../../foundation/controls/cn.ts'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import { Input } from '../../foundation/controls/Input.tsx'
import { keepFocus } from '../../foundation/controls/keepFocus.ts'
import { Message } from '../../foundation/controls/Message.tsx'
import { isComposing } from '../../foundation/controls/openLayers.ts'
import { QuestionDialog } from '../../foundation/controls/QuestionDialog.tsx'
import { LineRun } from '../../foundation/longLists/LineRun.tsx'
import { useLastShown } from '../../foundation/useLastShown.ts'
import { oneLine, UNTITLED_CHAT } from '../texts/chatTexts.ts'
import { lastActive } from './lastActive.ts'

interface ChatListProps {
  /** Null while they are read. */
  chats: readonly ChatSummary[] | null
  error: string
  activeId: string | null
  onSelect: (id: string) => void
  onNew: () => void
  onRename: (id: string, title: string) => void
  onDelete: (id: string) => void
}

const ROW_HEIGHT = 48

/** Drawn anew only when a chat changes: the messages beside it change all the time. */
export const ChatList = memo((props: ChatListProps) => {
  const { chats, error, activeId, onSelect, onNew, onRename, onDelete } = props
  const [renamedId, setRenamedId] = useState<string | null>(null)
  const [deleted, setDeleted] = useState<ChatSummary | null>(null)
  /** Whose name was typed by now: the keyboard goes on there. */
  const named = useRef<string | null>(null)
  const newChat = useRef<HTMLButtonElement>(null)
  const isDeleting = useRef(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: once its row has gone
  useEffect(() => {
    if (isDeleting.current) keepFocus(newChat.current)
    isDeleting.current = false
  }, [chats])

  function list() {
    if (error) return <Message kind="problem">{error}</Message>
    if (!chats) return <p className="px-2 text-text-3">Loading…</p>
    if (chats.length === 0) {
      return (
        <p className="px-2 text-pretty text-text-3">
          No chats yet. Brindlewick saves your chat history on this computer until you delete it.
        </p>
      )
    }
    return (
      <LineRun role="list" aria-label="Chats" lines={chats} lineHeight={ROW_HEIGHT}>
        {(chat) => (
          // biome-ignore lint/a11y/useSemanticElements: its list is no <ul>
          <div key={chat.id} role="listitem" style={{ height: ROW_HEIGHT }}>
            {chat.id === renamedId ? (
              <NameField
                title={chat.title}
                onDone={(title, isByKey) => {
                  named.current = isByKey ? chat.id : null
                  setRenamedId(null)
                  if (title !== '' && title !== chat.title) onRename(chat.id, title)
                }}
              />
            ) : (
              <ChatRow
                chat={chat}
                isOpen={chat.id === activeId}
                onSelect={() => onSelect(chat.id)}
                onRename={() => setRenamedId(chat.id)}
                renameButton={(button) => {
                  if (!button || named.current !== chat.id) return
                  named.current = null
                  button.focus()
                }}
                onDelete={() => setDeleted(chat)}
              />
            )}
          </div>
        )}
      </LineRun>
    )
  }

  return (
    <div className="flex h-full flex-col">
      <div className="flex h-11 shrink-0 items-center justify-between gap-2 pr-3 pl-4">
        <h2 className="text-caption font-medium text-text-3">Chats</h2>
        <Button ref={newChat} variant="outline" size="row" onClick={onNew}>
          <Plus aria-hidden />
          New chat
        </Button>
      </div>
      <div className="min-h-0 flex-1 scrolls-2 pb-3">{list()}</div>
      <DeleteQuestion
        chat={deleted}
        onClose={() => setDeleted(null)}
        onDelete={(id) => {
          isDeleting.current = true
          onDelete(id)
        }}
      />
    </div>
  )
})

interface ChatRowProps {
  chat: ChatSummary
  isOpen: boolean
  onSelect: () => void
  onRename: () => void
  renameButton: (button: HTMLButtonElement | null) => void
  onDelete: () => void
}

function ChatRow(props: ChatRowProps) {
  const { chat, isOpen, onSelect, onRename, renameButton, onDelete } = props
  const title = chat.title || UNTITLED_CHAT
  return (
    <div
      className={cn(
        'group relative flex h-full items-center rounded-row hover:bg-hover',
        isOpen &&
          'bg-press before:absolute before:inset-y-0 before:-left-2 before:w-0.75 before:bg-accent',
      )}
    >
      <button
        type="button"
        title={title}
        aria-current={isOpen ? 'true' : undefined}
        className="min-w-0 flex-1 cursor-pointer rounded-row px-2 py-1.5 text-left"
        onClick={onSelect}
      >
        <span dir="auto" className="block truncate font-medium">
          {title}
        </span>
        <span dir="auto" className="block truncate text-caption text-text-3">
          {lastActive(chat.updatedAt)}
        </span>
      </button>
      <div className="absolute top-1 right-1 flex rounded-row bg-surface opacity-0 group-hover:opacity-100 focus-within:opacity-100 pointer-coarse:static pointer-coarse:opacity-100">
        <IconButton
          ref={renameButton}
          label={`Rename ${title}`}
          hint="Rename"
          size="icon-row"
          onClick={onRename}
        >
          <Pencil aria-hidden />
        </IconButton>
        <IconButton label={`Delete ${title}`} hint="Delete" size="icon-row" onClick={onDelete}>
          <Trash2 aria-hidden />
        </IconButton>
      </div>
    </div>
  )
}

interface NameFieldProps {
  title: string
  /** Gets the new name, or the old one when nothing is to change. */
  onDone: (title: string, isByKey: boolean) => void
}

function NameField({ title, onDone }: NameFieldProps) {
  const [text, setText] = useState(title)
  const isDone = useRef(false)
  function end(next: string, isByKey: boolean) {
    // The field loses the focus once more when it goes.
    if (isDone.current) return
    isDone.current = true
    onDone(next, isByKey)
  }
  const commit = (isByKey: boolean) => end(cutText(oneLine(text), CHAT_TITLE_MAX), isByKey)
  return (
    <Input
      autoFocus
      aria-label="Chat name"
      maxLength={CHAT_TITLE_MAX}
      value={text}
      onChange={(event) => setText(event.target.value)}
      onFocus={(event) => event.target.select()}
      onBlur={() => commit(false)}
      onKeyDown={(event) => {
        if (isComposing(event.nativeEvent)) return
        if (event.key !== 'Enter' && event.key !== 'Escape') return
        event.stopPropagation()
        event.preventDefault()
        if (event.key === 'Enter') commit(true)
        else end(title, true)
      }}
      className="my-1 h-8"
    />
  )
}

interface DeleteQuestionProps {
  chat: ChatSummary | null
  onClose: () => void
  onDelete: (id: string) => void
}

function DeleteQuestion({ chat, onClose, onDelete }: DeleteQuestionProps) {
  const { shown } = useLastShown(chat)
  if (!shown) return null
  const subject = shown.title ? `“${shown.title}” and its messages are` : 'Its messages are'
  return (
    <QuestionDialog
      open={chat !== null}
      title="Delete this chat?"
      onCancel={onClose}
      confirmLabel="Delete chat"
      onConfirm={() => {
        onDelete(shown.id)
        onClose()
      }}
    >
      {`${subject} deleted from this computer. This can't be undone.`}
    </QuestionDialog>
  )
}
