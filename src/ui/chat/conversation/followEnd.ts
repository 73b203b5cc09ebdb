/** Keeps the newest text of a chat in view, but never scrolls away from the person. */
import { useEffect, useLayoutEffect, useRef } from 'react'
import { useLatestCallback } from '../../foundation/useLatestCallback.ts'

/** So near to its end, the list is taken to be at it. */
const FOLLOW_SLACK_PX = 48

export function useFollowedEnd(chatId: string | null, messages: readonly unknown[]) {
  const list = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const follows = useRef(true)
  const lastPlace = useRef<ReturnType<typeof placeOf>>(null)
  const shownCard = useRef<HTMLElement>(null)

  const follow = useLatestCallback((isResized = false) => {
    const box = list.current
    if (!box) return
    noteScroll()
    const card = waitingCard(box)
    // Once a card is in view, the list stands still: the person reads up to decide, and clicks.
    const isShown = card !== null && card === shownCard.current && !isResized
    shownCard.current = card
    if (isShown) return
    if (follows.current) box.scrollTop = box.scrollHeight
    if (card) bringIntoView(box, card)
    lastPlace.current = placeOf(box)
  })

  // biome-ignore lint/correctness/useExhaustiveDependencies: each chat opens at its end, and what one sends is in sight
  useLayoutEffect(() => {
    follows.current = true
    lastPlace.current = null
  }, [chatId, messages.length])
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each piece that arrives
  useLayoutEffect(() => {
    follow()
  }, [chatId, messages])
  useEffect(() => {
    const [box, inside] = [list.current, content.current]
    if (!box || !inside) return
    const observer = new ResizeObserver((entries) =>
      follow(entries.some(({ target }) => target === box)),
    )
    observer.observe(box)
    observer.observe(inside)
    return () => observer.disconnect()
  }, [follow])

  function noteScroll() {
    const box = list.current
    if (!box) return
    const [last, place] = [lastPlace.current, placeOf(box)]
    lastPlace.current = place
    // Who reads up to decide goes on with the reply afterwards.
    if (!last || last.size !== place.size || waitingCard(box)) return
    // What comes or goes in the list changes only what lies above, or only what lies below.
    const up = Math.min(last.above - place.above, place.below - last.below)
    const down = Math.min(place.above - last.above, last.below - place.below)
    if (up >= 1) follows.current = false
    else if (down >= 1 && place.below < FOLLOW_SLACK_PX) follows.current = true
  }
  return { list, content, noteScroll }
}

function placeOf({ scrollTop, scrollHeight, clientWidth, clientHeight }: HTMLElement) {
  return {
    above: scrollTop,
    below: scrollHeight - scrollTop - clientHeight,
    size: `${clientWidth} ${clientHeight}`,
  }
}

/** Wholly, or its top where it is taller than the list. */
function bringIntoView(list: HTMLElement, card: HTMLElement) {
  const [box, place] = [list.getBoundingClientRect(), card.getBoundingClientRect()]
  if (place.top < box.top || place.height > box.height) list.scrollTop += place.top - box.top
  else if (place.bottom > box.bottom) list.scrollTop += place.bottom - box.bottom
}

function waitingCard(list: HTMLElement): HTMLElement | null {
  return list.querySelector<HTMLElement>('[data-approval-card]')
}
