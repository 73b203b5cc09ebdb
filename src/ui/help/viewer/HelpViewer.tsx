import { ArrowLeft } from 'lucide-react'
import { type MouseEvent, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { Button } from '../../foundation/controls/Button.tsx'
import type { HelpTarget } from '../../foundation/guides/useHelp.ts'
import { type HelpLocation, helpLocation } from '../location.ts'
import { GuidePage } from './GuidePage.tsx'
import { HomePage } from './HomePage.tsx'
import { type HelpContent, loadHelpContent, ViewingContext } from './helpContent.ts'
import { SidePane } from './SidePane.tsx'

interface HelpViewerProps {
  location: HelpLocation
  onNavigate: (location: HelpLocation) => void
}

/** The guides: what there is and what was found at the side, and the page. */
export function HelpViewer({ location, onNavigate }: HelpViewerProps) {
  const [help, setHelp] = useState<HelpContent | 'failed' | null>(null)
  useEffect(() => {
    let isShown = true
    loadHelpContent().then(
      (content) => isShown && setHelp(content),
      () => isShown && setHelp('failed'),
    )
    return () => {
      isShown = false
    }
  }, [])

  if (help === null || help === 'failed') {
    return (
      <p role="status" className="p-5 text-text-3">
        {help === null
          ? 'Loading the guides…'
          : 'The guides couldn’t be opened. Close Help and open it again.'}
      </p>
    )
  }
  return <LoadedViewer help={help} location={location} onNavigate={onNavigate} />
}

function LoadedViewer({ help, location, onNavigate }: HelpViewerProps & { help: HelpContent }) {
  const [history, setHistory] = useState<readonly HelpLocation[]>([])
  const guide = help.guide(location.slug)

  function go(target: HelpTarget) {
    // After a quick click, the page hears too late of having been scrolled.
    readTo.set(location, page.current!.scrollTop)
    setHistory([...history, location])
    onNavigate(helpLocation(target))
  }
  function goBack() {
    const last = history.at(-1)
    if (!last) return
    setHistory(history.slice(0, -1))
    onNavigate(last)
  }

  const page = useShownPlace(location)
  function follow(event: MouseEvent<HTMLElement>) {
    const link = event.target instanceof Element && event.target.closest('a[data-help-slug]')
    if (!link) return
    event.preventDefault()
    const { helpSlug, helpAnchor } = (link as HTMLElement).dataset
    go({ slug: helpSlug || null, ...(helpAnchor && { anchor: helpAnchor }) })
  }

  return (
    <ViewingContext value={{ help, go }}>
      <div className="@container min-h-0 flex-1">
        <div className="flex h-full flex-col @min-[640px]:flex-row">
          <SidePane slug={guide?.slug ?? null} />
          {/* biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: links in it are followed here, and a key on a link clicks it */}
          <div
            ref={page}
            onClick={follow}
            onScroll={(event) => readTo.set(location, event.currentTarget.scrollTop)}
            className="min-h-0 min-w-0 flex-1 scrolls-5 pt-5 pb-12 @min-[640px]:scrolls-10"
          >
            <div className="mx-auto max-w-144">
              {history.length > 0 && (
                <Button variant="ghost" size="row" onClick={goBack} className="mb-2 -ml-2">
                  <ArrowLeft aria-hidden />
                  Back
                </Button>
              )}
              {guide ? (
                <GuidePage key={guide.slug} guide={guide} />
              ) : (
                <HomePage isMissing={location.slug !== null} />
              )}
            </div>
          </div>
        </div>
      </div>
    </ViewingContext>
  )
}

/** Whoever comes back from what a guide explains reads on there. */
const readTo = new WeakMap<HelpLocation, number>()

/** Brings each new place to the top and gives it the keyboard, also the same one again. */
function useShownPlace(location: HelpLocation) {
  const page = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const area = page.current!
    const named = location.anchor && area.querySelector(`#${CSS.escape(location.anchor)}`)
    const target = named || area.querySelector('h1')
    const top = location.anchor && target ? topWithin(target, area) : 0
    area.scrollTop = readTo.get(location) ?? top
    if (target instanceof HTMLElement) {
      target.tabIndex = -1
      target.focus({ preventScroll: true })
    }
  }, [location])
  return page
}

function topWithin(element: Element, area: HTMLElement): number {
  return area.scrollTop + element.getBoundingClientRect().top - area.getBoundingClientRect().top
}
