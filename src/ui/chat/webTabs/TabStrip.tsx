import { Globe, MessageSquare, Plus, X } from 'lucide-react'
import { type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react'
import { cn } from '../../foundation/controls/cn.ts'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import { CHAT_TAB_ID, MAX_WEB_TABS, type WebTab, webTabLabel } from './tabs.ts'
import type { WebTabs } from './useWebTabs.ts'

export const tabId = (id: string) => `chat-tab-${id}`
export const panelId = (id: string) => `chat-tab-panel-${id}`

/** The chat and the open web tabs; the arrow keys go from one to the next. */
export function TabStrip({ web }: { web: WebTabs }) {
  const { tabs, active, isOn, select, open, close } = web
  const ids = [CHAT_TAB_ID, ...tabs.map(({ id }) => id)]
  const activeId = active?.id ?? CHAT_TAB_ID

  function answerKey({ key, preventDefault }: Pick<KeyboardEvent, 'key' | 'preventDefault'>) {
    const at = ids.indexOf(activeId)
    const next = { ArrowRight: at + 1, ArrowLeft: at - 1, Home: 0, End: -1 }[key]
    if (next !== undefined) {
      const id = ids.at(next % ids.length)!
      select(id)
      document.getElementById(tabId(id))?.focus()
    } else if (key === 'Delete' && active) close(active.id)
    else return
    preventDefault()
  }

  return (
    <div className="flex h-10 shrink-0 items-center gap-1 border-b bg-chrome px-2">
      <div
        role="tablist"
        aria-label="Tabs"
        onKeyDown={(event) =>
          answerKey({ key: event.key, preventDefault: () => event.preventDefault() })
        }
        className="flex min-w-0 items-center gap-1"
      >
        <TabButton
          id={CHAT_TAB_ID}
          label="Chat"
          icon={<MessageSquare aria-hidden />}
          isActive={!active}
          onSelect={web.selectChat}
        />
        <div className="-my-1 flex min-w-0 gap-1 overflow-x-auto p-1 [scrollbar-width:none]">
          {tabs.map((tab) => (
            <TabButton
              key={tab.id}
              id={tab.id}
              label={webTabLabel(tab)}
              icon={<TabIcon tab={tab} />}
              isActive={tab === active}
              onSelect={() => select(tab.id)}
              onClose={() => close(tab.id)}
            />
          ))}
        </div>
      </div>
      {isOn && (
        <IconButton
          label="New tab"
          size="icon-row"
          disabled={tabs.length >= MAX_WEB_TABS}
          onClick={() => open()}
        >
          <Plus aria-hidden />
        </IconButton>
      )}
    </div>
  )
}

function TabIcon({ tab: { favicon } }: { tab: WebTab }) {
  if (!favicon) return <Globe aria-hidden />
  return <img src={favicon} alt="" className="size-4 max-w-none shrink-0 rounded-chip" />
}

interface TabButtonProps {
  id: string
  label: string
  icon: ReactNode
  isActive: boolean
  onSelect: () => void
  /** Without it, the tab stays. */
  onClose?: () => void
}

function TabButton({ id, label, icon, isActive, onSelect, onClose }: TabButtonProps) {
  const place = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (isActive) place.current!.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [isActive])
  return (
    <div
      ref={place}
      className={cn(
        'flex h-7 items-center rounded-row text-text-2 hover:bg-hover',
        onClose ? 'min-w-12 pr-0.5' : 'shrink-0',
        isActive && 'bg-press text-text hover:bg-press',
        // Where all are narrow, this one still tells its name.
        isActive && onClose && 'min-w-28',
      )}
    >
      <button
        type="button"
        role="tab"
        id={tabId(id)}
        title={label}
        aria-selected={isActive}
        aria-controls={panelId(id)}
        tabIndex={isActive ? 0 : -1}
        className="flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-row px-2 font-medium"
        onClick={onSelect}
        onAuxClick={(event) => event.button === 1 && onClose?.()}
      >
        {icon}
        <span dir="auto" className="max-w-30 truncate">
          {label}
        </span>
      </button>
      {onClose && (
        <IconButton
          label={`Close ${label}`}
          hint="Close tab"
          size="icon-row"
          tabIndex={isActive ? 0 : -1}
          className="size-5"
          onClick={onClose}
        >
          <X aria-hidden className="size-3.5" />
        </IconButton>
      )}
    </div>
  )
}
