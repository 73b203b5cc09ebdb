/** Keeps the newest text of a chat in view, but never scrolls away from the person. */
import { useEffect, useLayoutEffect, useRef } from 'react'

/** So near to its end, the list is taken to be at it. */
const FOLLOW_SLACK_PX = 48

export function useFollowedEnd(chatId: string | null, messages: unknown) {
  const list = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const follows = useRef(true)
  const lastSize = useRef('')

  // biome-ignore lint/correctness/useExhaustiveDependencies: each chat opens at its end
  useLayoutEffect(() => {
    follows.current = true
  }, [chatId])
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each piece that arrives
  useLayoutEffect(() => {
    if (follows.current && list.current) followToEnd(list.current)
  }, [chatId, messages])

  useEffect(() => {
    const [box, inside] = [list.current, content.current]
    if (!box || !inside) return
    const observer = new ResizeObserver(() => {
      if (follows.current) followToEnd(box)
    })
    observer.observe(box)
    observer.observe(inside)
    return () => observer.disconnect()
  }, [])

  function noteScroll() {
    const box = list.current
    // While a card waits, the list stands still: the person reads up to decide.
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

/** Brings a card wholly into view, or its top where it is taller than the list. */
export function bringIntoList(card: HTMLElement) {
  const list = card.closest<HTMLElement>('[data-messages]')
  if (!list) return
  const [box, place] = [list.getBoundingClientRect(), card.getBoundingClientRect()]
  if (place.top < box.top || place.height > box.height) list.scrollTop += place.top - box.top
  else if (place.bottom > box.bottom) list.scrollTop += place.bottom - box.bottom
}

function followToEnd(list: HTMLElement) {
  list.scrollTop = list.scrollHeight
  const card = waitingCard(list)
  if (!card) return
  // Its buttons stay in view while text arrives below.
  const above = list.getBoundingClientRect().top - card.getBoundingClientRect().top
  if (above > 0) list.scrollTop -= above
}

function waitingCard(list: HTMLElement): HTMLElement | null {
  return list.querySelector<HTMLElement>('[data-approval-card]')
}
