import { X } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import type { WebPopup } from '../../../bridge/webView.ts'
import { hostLabel } from '../../../shared/web/webTabs.ts'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import { isTabInUse } from './isTabInUse.ts'
import { PageCover } from './PageCover.tsx'
import { useWebPage } from './useWebPage.ts'

interface PopupCardProps {
  popup: WebPopup
  onOpenTab: (url: string) => void
  onPopup: (popup: WebPopup) => void
  onClose: () => void
}

/**
 * A window that a page asked for, such as one to log in. It lies over its tab alone: the person
 * may have to fetch a code from another one.
 */
export function PopupCard({ popup, onOpenTab, onPopup, onClose }: PopupCardProps) {
  const [{ url, title }, setLooks] = useState({ url: '', title: '' })
  const page = useWebPage({
    onLooks: (looks) => setLooks((latest) => ({ ...latest, ...looks })),
    onOpenTab,
    onPopup,
    onClosed: onClose,
  })
  const showPage = useEffectEvent(() => {
    const view = page.start(popup.show)
    if (isTabInUse(page.place.current)) view.focus()
  })
  useEffect(() => showPage(), [])

  async function close() {
    if ((await page.view.current?.mayLeave()) ?? true) onClose()
  }
  const site = hostLabel(url)
  return (
    <section
      aria-label={title || site || 'New window'}
      style={{ width: popup.width, height: popup.height }}
      className="absolute inset-0 m-auto flex max-h-[calc(100%-1.5rem)] max-w-[calc(100%-1.5rem)] flex-col overflow-hidden rounded-dialog border border-line-2 bg-raised shadow-dialog"
    >
      <header className="flex h-10 shrink-0 items-center gap-2 border-b pr-1.5 pl-3.5">
        <h2 dir="auto" className="min-w-0 truncate font-semibold">
          {title || site || 'New window'}
        </h2>
        {/* Whoever types a password here must see where it goes. */}
        {title && <span className="min-w-0 shrink-0 text-text-3">{site}</span>}
        <IconButton label="Close window" size="icon-row" className="ml-auto" onClick={close}>
          <X aria-hidden />
        </IconButton>
      </header>
      <div className="relative min-h-0 flex-1 bg-white">
        <div ref={page.place} className="absolute inset-0" />
        <PageCover
          failure={page.failure}
          questions={page.questions}
          onReload={page.reload}
          onAnswer={page.answer}
        />
      </div>
    </section>
  )
}
