import { ArrowLeft, ArrowRight, RotateCw, SquareArrowOutUpRight, Star, X } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { HistorySteps } from '../../../bridge/types.ts'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import { bookmarkOf, useBookmarks } from '../../web/useBookmarks.ts'
import { AddressField } from './AddressField.tsx'
import type { WebTab } from './tabs.ts'

interface PageToolbarProps {
  tab: WebTab
  /** Whether the tab was opened for the person to type an address. */
  takesFocus: boolean
  steps: HistorySteps
  isLoading: boolean
  onGo: (url: string) => void
  onBack: () => void
  onForward: () => void
  onReload: () => void
  onStop: () => void
  onOpenOutside: () => void
}

export function PageToolbar(props: PageToolbarProps) {
  const { tab, takesFocus, steps, isLoading, onGo, onBack, onForward } = props
  const { onReload, onStop, onOpenOutside } = props
  const { url } = tab
  const [problem, setProblem] = useState('')
  const button = (label: string, icon: ReactNode, onClick: () => void, isEnabled = true) => (
    <IconButton label={label} disabled={!isEnabled} onClick={onClick}>
      {icon}
    </IconButton>
  )
  return (
    <div className="@container relative shrink-0 border-b">
      <div className="flex flex-wrap items-center gap-1 px-2.5 py-1.5">
        {button('Back', <ArrowLeft aria-hidden />, onBack, steps.canGoBack)}
        {button('Forward', <ArrowRight aria-hidden />, onForward, steps.canGoForward)}
        {isLoading
          ? button('Stop', <X aria-hidden />, onStop)
          : button('Reload', <RotateCw aria-hidden />, onReload, url !== '')}
        {/* Where the pane is too narrow, it takes a line of its own. */}
        <div className="order-last min-w-0 basis-full px-1 @min-[360px]:order-none @min-[360px]:flex-1 @min-[360px]:basis-0">
          <AddressField
            url={url}
            takesFocus={takesFocus}
            problem={problem}
            onProblem={setProblem}
            onGo={onGo}
          />
          <FieldError className="pt-1 pl-2.5">{problem}</FieldError>
        </div>
        <span className="ml-auto flex gap-1 self-start">
          <BookmarkStar tab={tab} />
          {button(
            'Open in browser',
            <SquareArrowOutUpRight aria-hidden />,
            onOpenOutside,
            url !== '',
          )}
        </span>
      </div>
      {isLoading && <div className="absolute inset-x-0 -bottom-px h-0.5 animate-pulse bg-accent" />}
    </div>
  )
}

/** Shows what is stored, so that a bookmark which couldn't be saved tells by itself. */
function BookmarkStar({ tab: { url, title } }: { tab: WebTab }) {
  const { bookmarks, add, remove } = useBookmarks()
  const bookmark = url ? bookmarkOf(bookmarks, url) : undefined
  const toggle = () => (bookmark ? remove(bookmark) : add(url, title)).catch(() => {})
  return (
    <IconButton
      label={bookmark ? 'Remove bookmark' : 'Bookmark this page'}
      pressed={bookmark !== undefined}
      disabled={url === ''}
      onClick={toggle}
    >
      <Star aria-hidden className={bookmark && 'fill-accent text-accent'} />
    </IconButton>
  )
}
