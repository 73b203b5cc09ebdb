/** Keeps the newest text of a chat in view, but never scrolls away from the person. */
import { useEffect, useLayoutEffect, useRef } from 'react'
import { useLatestCallback } from '../../foundation/useLatestCallback.ts'

/** So near to its end, the list is taken to be at it. */
const FOLLOW_SLACK_PX = 48

export function useFollowedEnd(chatId: string | null, messages: unknown) {
  const list = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const follows = useRef(true)
  const lastSize = useRef('')
  const shownCard = useRef<HTMLElement>(null)

  const follow = useLatestCallback((isResized = false) => {
    const box = list.current
    if (!box) return
    const card = waitingCard(box)
    // Once a card is in view, the list stands still: the person reads up to decide, and clicks.
    const isShown = card !== null && card === shownCard.current && !isResized
    shownCard.current = card
    if (isShown) return
    if (follows.current) box.scrollTop = box.scrollHeight
    if (card) bringIntoView(box, card)
  })

  // biome-ignore lint/correctness/useExhaustiveDependencies: each chat opens at its end
  useLayoutEffect(() => {
    follows.current = true
  }, [chatId])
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
    // Who reads up to decide goes on with the reply afterwards.
    if (!box || waitingCard(box)) return
    // A window that changes its size scrolls, too: that isn't the person.
    const size = `${box.clientWidth} ${box.clientHeight}`
    const isResized = size !== lastSize.current
    lastSize.current = size
    if (isResized && follows.current) return
    const below = box.scrollHeight - box.scrollTop - box.clientHeight
    follows.current = below < FOLLOW_SLACK_PX
  }
  return { list, content, noteScroll }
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
