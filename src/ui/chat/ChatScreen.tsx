import { type LucideIcon, PanelLeft, PanelRight } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { ChatMessage } from '../../shared/chat/chats.ts'
import { useAiAssist } from '../assist/useAiAssist.tsx'
import { apiClient } from '../foundation/api/apiClient.ts'
import { problemSentence } from '../foundation/api/problemSentence.ts'
import { Button } from '../foundation/controls/Button.tsx'
import {
  ResizableHandle,
  ResizablePanel,
  StackingPanelGroup,
} from '../foundation/controls/Resizable.tsx'
import { ScreenHeader } from '../foundation/controls/ScreenHeader.tsx'
import { Hint } from '../foundation/controls/Tooltip.tsx'
import { useOpener } from '../foundation/state/droppedText.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { useScreenHandle, useScreenRequest } from '../foundation/state/useScreen.ts'
import { readStoredText, writeStored } from '../foundation/storedChoices.ts'
import { useLatestCallback } from '../foundation/useLatestCallback.ts'
import type { ArtifactEntry } from '../library/entries/entries.ts'
import { copyReplyToClipboard } from '../markdown/copyMarkdown.ts'
import { codeFromChat } from './codeFromChat.ts'
import { ChatConversation } from './conversation/ChatConversation.tsx'
import { useRanNames } from './conversation/useRanNames.ts'
import { ChatList } from './list/ChatList.tsx'
import { type ChatPanes, chatPaneLayout, readPanes, type SidePane } from './panes.ts'
import { PromptPanel } from './promptPanel/PromptPanel.tsx'
import { useChatSession } from './session/useChatSession.ts'
import { namedSkill } from './skills/slashSkill.ts'
import { useChatSkills } from './skills/useChatSkills.ts'
import { usePaneWidth } from './usePaneWidth.ts'
import { TabbedPane } from './webTabs/TabbedPane.tsx'
import { useRunInTab } from './webTabs/useRunInTab.ts'
import { useWebTabs } from './webTabs/useWebTabs.ts'

const PANES_KEY = 'brindlewick.chat.panes'

export function ChatScreen() {
  const assist = useAiAssist()
  const data = useAppData()
  const { goToScreen, openItem, openSettings } = useNavigation()
  const chat = useChatSession({
    newChatProvider: () => assist?.defaultProvider ?? 'local',
    modelFor: (provider) =>
      assist?.providers.find(({ id }) => id === provider)?.models[0] ??
      assist?.status?.providers[provider].model ??
      '',
    onLibraryUsed: () => void data.reloadAll().catch(() => {}),
  })
  const { session, activeId } = chat
  const skills = useChatSkills(chat.skillId)
  const web = useWebTabs()
  const { runInTab, status } = useRunInTab(web)
  const messageBox = useRef<HTMLTextAreaElement>(null)
  const focusMessageBox = useFocusOnceThere(messageBox)

  async function saveAsPrompt(code: string) {
    const { blocks, config } = data
    const readSome = apiClient.blocks.getSome
    try {
      const library = { blocks, blockTypes: config.blockTypes, readSome }
      goToScreen('canvas', await codeFromChat(code, library))
    } catch (error) {
      session.showError(problemSentence(error, "Couldn't open this in Build. Try again."))
    }
  }
  function openChat(id: string | null) {
    void session.select(id)
    web.selectChat()
    focusMessageBox()
  }
  function startChat(skillId: string | null) {
    openChat(null)
    // What is being written goes along, and may name one.
    const followed = skillId ?? namedSkill(chat.draft, skills)?.id
    if (followed) void session.setSkill(followed)
  }
  const listActions = {
    onSelect: useLatestCallback(openChat),
    onNew: useLatestCallback(() => startChat(null)),
    onRename: useLatestCallback((id: string, title: string) => void session.rename(id, title)),
    onDelete: useLatestCallback((id: string) => void session.remove(id)),
  }
  useScreenHandle({ createNew: () => startChat(null) })
  const request = useScreenRequest('chat')
  const answerRequest = useEffectEvent((wanted: NonNullable<typeof request>) => {
    if ('id' in wanted) openChat(wanted.id)
    else startChat(wanted.skillId ?? null)
  })
  useEffect(() => {
    if (request) answerRequest(request)
  }, [request])

  /** Whom a new chat goes to may be nobody's choice. */
  async function mayBegin(): Promise<boolean> {
    const isOpenChoice = activeId === null && chat.pending.provider === null
    return !isOpenChoice || !assist || assist.mayBeginChat()
  }

  async function sendDraft() {
    const { draft, busy } = chat
    if (busy || draft.trim() === '' || !(await mayBegin())) return
    await session.sendDraft()
  }

  const runInChat = assist?.anyConfigured
    ? {
        label: 'Run in chat',
        hint: 'Sends the prompt to the chat now.',
        ...(chat.messages.length > 0 && {
          note: 'About somebody else? Choose New chat first.',
        }),
        async run(text: string, entry: ArtifactEntry) {
          if (!(await mayBegin())) return
          await session.send(text, entry.id)
          focusMessageBox()
        },
      }
    : null

  async function copy({ role, content }: ChatMessage): Promise<boolean> {
    try {
      if (role === 'user') await navigator.clipboard.writeText(content)
      else await copyReplyToClipboard(content)
      return true
    } catch {
      session.showError("Couldn't copy to the clipboard.")
      return false
    }
  }

  const ranName = useRanNames(chat.messages)

  const { area, width } = usePaneWidth()
  const { panes, toggle } = usePanes()
  const layout = chatPaneLayout(width, panes)

  return (
    <>
      <ScreenHeader title="Chat" line="Run your prompts and read the results.">
        <PaneToggle
          label="Chats"
          icon={PanelLeft}
          pressed={layout.shown.list}
          onClick={() => toggle('list', layout.shown.list)}
        />
        <PaneToggle
          label="Prompts"
          icon={PanelRight}
          pressed={layout.shown.prompts}
          onClick={() => toggle('prompts', layout.shown.prompts)}
        />
      </ScreenHeader>
      {!layout.shown.prompts && <HiddenPrompts onWanted={() => toggle('prompts', false)} />}
      {/* Stacked, each pane leaves a little of the next in sight, unless no message would show. */}
      <div ref={area} className="flex min-h-0 flex-1 [--stacked-pane:max(85%,28rem)]">
        {width > 0 && (
          <StackingPanelGroup autoSaveId="chat-panes" panelIds={panelIds(layout.shown)}>
            {layout.shown.list && (
              <>
                <ResizablePanel
                  id="chat-list"
                  defaultSize={`${layout.start.list}%`}
                  minSize={`${layout.min.list}%`}
                  maxSize="40%"
                >
                  <ChatList
                    chats={chat.chats}
                    error={chat.listError}
                    activeId={activeId}
                    {...listActions}
                  />
                </ResizablePanel>
                <ResizableHandle aria-label="Resize the chats list" />
              </>
            )}
            <ResizablePanel id="chat-center" minSize={`${layout.min.center}%`}>
              <TabbedPane web={web}>
                <ChatConversation
                  chat={chat}
                  providers={assist?.status ? assist.providers : null}
                  hasLocalModel={assist?.status?.local.installed ?? true}
                  skills={skills}
                  messageBox={messageBox}
                  ranName={ranName}
                  onSend={sendDraft}
                  onCopy={copy}
                  onOpenItem={(kind, id) => openItem(kind, id)}
                  onSaveAsPrompt={saveAsPrompt}
                  onOpenAiSettings={() => openSettings({ pane: 'ai', section: 'ai-local-model' })}
                  onOpenAccessSettings={() =>
                    openSettings({ pane: 'ai', section: 'connected-access' })
                  }
                />
              </TabbedPane>
            </ResizablePanel>
            {layout.shown.prompts && (
              <>
                <ResizableHandle aria-label="Resize the prompts pane" />
                <ResizablePanel
                  id="chat-prompts"
                  defaultSize={`${layout.start.prompts}%`}
                  minSize={`${layout.min.prompts}%`}
                  maxSize="60%"
                >
                  <section aria-label="Prompts" className="flex h-full flex-col">
                    <PromptPanel action={runInTab ?? runInChat} />
                    {status && (
                      <p role="status" className="border-t px-4 py-2.5 text-text-2">
                        {status}
                      </p>
                    )}
                  </section>
                </ResizablePanel>
              </>
            )}
          </StackingPanelGroup>
        )}
      </div>
    </>
  )
}

/** Values that were typed in this pane come back there. */
function HiddenPrompts({ onWanted }: { onWanted: () => void }) {
  useOpener('chat', onWanted)
  return null
}

function panelIds({ list, prompts }: Record<SidePane, boolean>): string[] {
  return [...(list ? ['chat-list'] : []), 'chat-center', ...(prompts ? ['chat-prompts'] : [])]
}

function usePanes() {
  const [panes, setPanes] = useState<ChatPanes>(() => readPanes(readStoredText(PANES_KEY)))
  return {
    panes,
    toggle(pane: SidePane, isShown: boolean) {
      const next = {
        open: { ...panes.open, [pane]: !isShown },
        lastOpened: isShown ? panes.lastOpened : pane,
      }
      setPanes(next)
      writeStored(PANES_KEY, JSON.stringify(next))
    },
  }
}

interface PaneToggleProps {
  label: string
  icon: LucideIcon
  pressed: boolean
  onClick: () => void
}

function PaneToggle({ label, icon: Icon, pressed, onClick }: PaneToggleProps) {
  return (
    <Hint text={`${pressed ? 'Hide' : 'Show'} ${label.toLowerCase()}`}>
      <Button
        variant="outline"
        size="sm"
        aria-label={`${label} pane`}
        aria-pressed={pressed}
        className="aria-pressed:bg-press"
        onClick={onClick}
      >
        <Icon aria-hidden />
        {label}
      </Button>
    </Hint>
  )
}

/** The message box may come only once the chat or the state of AI is read. */
const FOCUS_WAIT_MS = 3000

function useFocusOnceThere(messageBox: React.RefObject<HTMLTextAreaElement | null>) {
  const wanted = useRef<{ until: number } | null>(null)
  function focusNow() {
    if (!wanted.current || !messageBox.current) return
    if (performance.now() < wanted.current.until) {
      messageBox.current.focus()
      // Where the panes stand one below the other, the answer comes above it.
      messageBox.current.scrollIntoView({ block: 'end' })
    }
    wanted.current = null
  }
  useEffect(focusNow)
  return () => {
    wanted.current = { until: performance.now() + FOCUS_WAIT_MS }
    requestAnimationFrame(focusNow)
  }
}
