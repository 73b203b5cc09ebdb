import { useEffect, useEffectEvent, useState } from 'react'
import { canShowWebPages, type WebPopup, WebView } from '../../../bridge/webView.ts'
import { useLatestCallback } from '../../foundation/useLatestCallback.ts'
import { isTabInUse } from './isTabInUse.ts'
import { PageCover } from './PageCover.tsx'
import { PageToolbar } from './PageToolbar.tsx'
import { PopupCard } from './PopupCard.tsx'
import { StartPage } from './StartPage.tsx'
import type { WebTab } from './tabs.ts'
import { useWebPage } from './useWebPage.ts'
import type { WebTabs } from './useWebTabs.ts'

interface WebTabViewProps {
  tab: WebTab
  isActive: boolean
  web: WebTabs
}

/** A web tab: its page under a toolbar, or a start page until it has an address. */
export function WebTabView({ tab, isActive, web }: WebTabViewProps) {
  const { id, url } = tab
  const { popups, addPopup, removePopup } = usePopups()
  const openTab = (address: string) => web.open(address, id)
  const page = useWebPage({
    onLooks: (looks) => web.update(id, looks),
    onOpenTab: openTab,
    onPopup: addPopup,
    onClosed: () => web.remove(id),
    onLeaveQuestion: () => web.showQuestion(id),
  })
  const hasPage = canShowWebPages() && url !== ''
  const openOutside = (address: string) => {
    window.brindleWick?.web.openInBrowser(address).catch(() => {})
  }

  function go(address: string, restored?: string) {
    if (!canShowWebPages()) return openOutside(address)
    // From now on it is, should the web tabs be switched off and on.
    web.update(id, { url: address, isRestored: true })
    page.forgetFailure()
    const view = page.start((place, listener) => new WebView(place, listener, { restored }))
    view.go(address).then(
      (hasLeft) => hasLeft || web.update(id, { url }),
      () => {}, // the tab is closed
    )
  }
  const openPage = useEffectEvent(() => {
    if (hasPage) go(url, tab.isRestored ? url : undefined)
  })
  useEffect(() => openPage(), [])

  const { pages } = web
  const insertText = useLatestCallback(async (text: string) => {
    if (!hasPage || !page.view.current) {
      await navigator.clipboard.writeText(text)
      return 'copied' as const
    }
    const { inserted, isTooLong } = await page.view.current.insertText(text)
    if (isTooLong) return 'tooLong' as const
    return inserted ? ('inserted' as const) : ('copied' as const)
  })
  const reload = useLatestCallback(page.reload)
  const mayLeave = useLatestCallback(async () => (await page.view.current?.mayLeave()) ?? true)
  const wasUsed = useLatestCallback(() => page.view.current?.wasUsed ?? false)
  const focus = useLatestCallback(() => page.view.current?.focus())
  function goAndFocus(address: string) {
    go(address)
    focus()
  }
  useEffect(() => {
    pages.set(id, { insertText, reload, focus, mayLeave, wasUsed })
    return () => {
      pages.delete(id)
    }
  }, [pages, id, insertText, reload, focus, mayLeave, wasUsed])

  return (
    <>
      <PageToolbar
        tab={tab}
        takesFocus={isActive && url === ''}
        steps={page.steps}
        isLoading={page.isLoading}
        onGo={goAndFocus}
        onBack={() => page.view.current?.back()}
        onForward={() => page.view.current?.forward()}
        onReload={page.reload}
        onStop={() => page.view.current?.stop()}
        onOpenOutside={() => openOutside(url)}
      />
      <div className="relative min-h-0 flex-1">
        {/* Whatever the theme, a page without a colour of its own expects white. */}
        <div ref={page.place} className={hasPage ? 'absolute inset-0 bg-white' : undefined} />
        {!hasPage && <StartPage isActive={isActive} onOpen={goAndFocus} />}
        <PageCover
          failure={page.failure}
          questions={page.questions}
          onReload={page.reload}
          onAnswer={page.answer}
        />
        {popups.map(({ key, popup }) => (
          <PopupCard
            key={key}
            popup={popup}
            onOpenTab={openTab}
            onPopup={addPopup}
            onClose={() => {
              if (isTabInUse(page.place.current)) focus()
              removePopup(key)
            }}
          />
        ))}
      </div>
    </>
  )
}

/** The windows that the tab's page asked for, and those that they asked for. */
function usePopups() {
  const [popups, setPopups] = useState<readonly { key: string; popup: WebPopup }[]>([])
  return {
    popups,
    addPopup: (popup: WebPopup) =>
      setPopups((latest) => [...latest, { key: crypto.randomUUID(), popup }]),
    removePopup: (key: string) => setPopups((latest) => latest.filter((it) => it.key !== key)),
  }
}
