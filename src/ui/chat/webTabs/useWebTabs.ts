import { useEffect, useRef, useState } from 'react'
import { addLateForms } from '../../foundation/state/lateQuestions.ts'
import { useNavigation } from '../../foundation/state/useNavigation.tsx'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import { WEB_DATA_CLEARED_EVENT } from '../../foundation/state/windowEvents.ts'
import { readStoredText, writeStored } from '../../foundation/storedChoices.ts'
import { useLatestCallback } from '../../foundation/useLatestCallback.ts'
import {
  CHAT_TAB_ID,
  closeTab,
  openTab,
  readTabs,
  updateTab,
  type WebTab,
  type WebTabsState,
  writeTabs,
} from './tabs.ts'

/** What can be done to the page of a tab from outside. */
interface WebPageHandle {
  /** The clipboard gets the text in any case. */
  insertText(text: string): Promise<'inserted' | 'copied' | 'tooLong'>
  reload(): void
  focus(): void
  /** Asks the person where they would lose what they typed. */
  mayLeave(): Promise<boolean>
  /** Whether the person has done something in it. */
  wasUsed(): boolean
}

export type WebTabs = ReturnType<typeof useWebTabs>

const STORAGE_KEY = 'chat-web-tabs'

/** The open web tabs, and those of the last time when the application starts. */
export function useWebTabs() {
  const isOn = useFeature('webTabs')
  const [state, setState] = useState(() => readTabs(readStoredText(STORAGE_KEY)))
  const pages = useRef(new Map<string, WebPageHandle>())
  useEffect(() => writeStored(STORAGE_KEY, writeTabs(state)), [state])
  useEffect(() => {
    // They still show what the person was signed in to.
    const reload = () => {
      for (const page of pages.current.values()) page.reload()
    }
    window.addEventListener(WEB_DATA_CLEARED_EVENT, reload)
    return () => window.removeEventListener(WEB_DATA_CLEARED_EVENT, reload)
  }, [])

  const { goToScreen } = useNavigation()
  /** Whether all are to go: then the person may be in another screen. */
  const isClosing = useRef(false)
  const mayClose = useLatestCallback(async () => {
    isClosing.current = true
    try {
      for (const page of pages.current.values()) {
        if (page.wasUsed() && !(await page.mayLeave())) return false
      }
      return true
    } finally {
      isClosing.current = false
    }
  })
  useEffect(() => {
    const wereUsed = () => [...pages.current.values()].some((page) => page.wasUsed())
    return addLateForms({ feature: 'webTabs', wereUsed, mayClose })
  }, [mayClose])

  const change = (next: (latest: WebTabsState) => WebTabsState) => setState(next)
  const select = (id: string) => change((latest) => ({ ...latest, activeId: id }))
  const remove = (id: string) => change((latest) => closeTab(latest, id))
  // Switched off, the tabs are out of sight and come back with the switch.
  const tabs = isOn ? state.tabs : []
  return {
    isOn,
    tabs,
    /** The web tab in front; null while that is the chat. */
    active: tabs.find(({ id }) => id === state.activeId) ?? null,
    pages: pages.current,
    select,
    /** The tab's page asks whether to leave it. */
    showQuestion(id: string) {
      select(id)
      if (isClosing.current) goToScreen('chat')
    },
    selectChat: () => change((latest) => ({ ...latest, activeId: CHAT_TAB_ID })),
    open: (url = '', openerId?: string) => change((latest) => openTab(latest, url, openerId)),
    async close(id: string) {
      if ((await pages.current.get(id)?.mayLeave()) ?? true) remove(id)
    },
    /** Without a question: its page has closed itself. */
    remove,
    update: (id: string, patch: Partial<Omit<WebTab, 'id'>>) =>
      change((latest) => updateTab(latest, id, patch)),
  }
}
