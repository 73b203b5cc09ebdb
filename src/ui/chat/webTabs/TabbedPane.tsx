import { type ReactNode, useEffect, useLayoutEffect, useRef } from 'react'
import { cn } from '../../foundation/controls/cn.ts'
import { panelId, TabStrip, tabId } from './TabStrip.tsx'
import { CHAT_TAB_ID } from './tabs.ts'
import type { WebTabs } from './useWebTabs.ts'
import { WebTabView } from './WebTabView.tsx'

interface TabbedPaneProps {
  web: WebTabs
  /** The chat: the first tab. */
  children: ReactNode
}

/**
 * The chat and the web tabs, one of them in sight. The others go on out of sight, each in its
 * place: a web page that is moved starts anew.
 */
export function TabbedPane({ web, children }: TabbedPaneProps) {
  const { active, tabs } = web
  useFocusInSight(web)
  return (
    <div className="flex h-full flex-col">
      <TabStrip web={web} />
      <div className="relative min-h-0 flex-1">
        <Panel id={CHAT_TAB_ID} isActive={!active}>
          {children}
        </Panel>
        {tabs.map((tab) => (
          <Panel key={tab.id} id={tab.id} isActive={tab === active}>
            <WebTabView tab={tab} isActive={tab === active} web={web} />
          </Panel>
        ))}
      </div>
    </div>
  )
}

interface PanelProps {
  id: string
  isActive: boolean
  children: ReactNode
}

function Panel({ id, isActive, children }: PanelProps) {
  return (
    <div
      role="tabpanel"
      id={panelId(id)}
      aria-labelledby={tabId(id)}
      inert={!isActive}
      className={cn('absolute inset-0 flex flex-col', !isActive && 'invisible')}
    >
      {children}
    </div>
  )
}

/**
 * A web page that goes out of sight would keep the focus, and the next keys, a password perhaps,
 * would go to its site. So the focus follows the tab in front.
 */
function useFocusInSight({ active, tabs, pages }: WebTabs) {
  const activeId = active?.id ?? CHAT_TAB_ID
  const last = useRef({ activeId, count: tabs.length })
  const wasInPage = useRef(false)
  useLayoutEffect(() => {
    const { count } = last.current
    if (last.current.activeId === activeId && count <= tabs.length) return
    last.current = { activeId, count: tabs.length }
    const focused = document.activeElement
    // What has become inert still has the focus until the next drawing.
    wasInPage.current = focused?.closest('[inert]') != null
    // With a tab that was closed, its button has gone too.
    if (wasInPage.current || focused === document.body) {
      document.getElementById(tabId(activeId))?.focus()
    }
  }, [activeId, tabs.length])
  useEffect(() => {
    // By now, the page of a new tab is there too.
    if (wasInPage.current) pages.get(activeId)?.focus()
    wasInPage.current = false
  }, [activeId, pages])
}
