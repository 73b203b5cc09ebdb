import {
  type ComponentProps,
  createContext,
  type KeyboardEvent,
  type MouseEvent,
  type RefObject,
  use,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { cn } from '../controls/cn.ts'
import { isEditableTarget } from '../controls/fieldKeys.ts'
import { isForControl } from '../controls/isForControl.ts'
import { isComposing } from '../controls/openLayers.ts'
import { findScroller } from '../longLists/scrolling.ts'
import { arrowStep } from './arrowStep.ts'

/** Knows the one row that Tab reaches. When that changes, only the two rows concerned are drawn. */
const CurrentRow = createContext(createCurrentRow())

function createCurrentRow() {
  let current: string | null = null
  const listeners = new Set<() => void>()
  return {
    is: (key: string) => key === current,
    set(key: string | null) {
      current = key
      for (const listener of listeners) listener()
    },
    listen(listener: () => void) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}

/**
 * For the element of a row or tile in `RovingRows`; what it holds belongs into `RowControls` with
 * the same `tabIndex`.
 */
export function useRovingRow(key: string) {
  const current = use(CurrentRow)
  const tabIndex: 0 | -1 = useSyncExternalStore(current.listen, () => current.is(key)) ? 0 : -1
  return { 'data-row': key, tabIndex }
}

/** The key of the row that the keyboard is on, also if it is on a control in it. */
export function focusedRowKey(): string | undefined {
  return document.activeElement?.closest<HTMLElement>('[data-row]')?.dataset.row
}

/**
 * For the `onKeyDown` of the search field over a list: the arrow down leads to the first row that
 * was found.
 */
export function goToFirstRow(event: KeyboardEvent<HTMLInputElement>) {
  if (event.key !== 'ArrowDown' || isComposing(event.nativeEvent)) return
  let around = event.currentTarget.parentElement
  while (around && !around.querySelector('[data-row]')) around = around.parentElement
  event.preventDefault()
  around?.querySelector<HTMLElement>('[data-row]')?.focus()
}

/** What a key does with the row that has the focus: it clicks on a part of it. */
const PRESSED_PARTS = new Map([
  ['Enter', '[data-for-row]'],
  [' ', '[data-ticks-row]'],
])

interface RovingRowsProps extends Omit<ComponentProps<'div'>, 'ref'> {
  /** Where rows can be ticked. */
  onSelectAll?: () => void
}

/**
 * A list of rows or tiles that is one stop for the Tab key: it leads to one row, and on through
 * that row's own controls. The arrow keys go from row to row, Home and End to the first and the
 * last, Enter opens one and Space ticks it. Ctrl+A ticks them all.
 */
export function RovingRows({ onSelectAll, className, children, ...props }: RovingRowsProps) {
  const list = useRef<HTMLDivElement>(null)
  const current = useCurrentRow(list)
  const lastClicked = useRef<HTMLElement>(null)

  /** With Ctrl, a click ticks the row; with Shift, all from the one that was clicked before. */
  function answerClick(event: MouseEvent) {
    const { detail, ctrlKey, metaKey, shiftKey } = event
    const target = event.target as Element
    const row = target.closest<HTMLElement>('[data-row]')
    const isForRow = target.closest('[data-ticks-row]') !== null || !isForControl(event)
    // The clicks that a key makes have no count, nor do those below.
    if (!row || !isForRow || detail === 0) return
    const from = shiftKey && lastClicked.current?.isConnected ? lastClicked.current : row
    lastClicked.current = row
    if (!(ctrlKey || metaKey || shiftKey) || !row.querySelector('[data-ticks-row]')) return
    event.stopPropagation()
    getSelection()?.empty() // with Shift, the browser selects the texts between, too
    const rows = rowsIn(list.current)
    const [first, last] = [rows.indexOf(from), rows.indexOf(row)].sort((a, b) => a - b)
    const box = shiftKey ? '[data-ticks-row][aria-checked=false]' : '[data-ticks-row]'
    for (const each of rows.slice(first, last! + 1)) each.querySelector<HTMLElement>(box)?.click()
  }

  function answerKey(event: KeyboardEvent) {
    const { target, key } = event
    const row = target instanceof Element ? target.closest<HTMLElement>('[data-row]') : null
    // What floats above the list hands its events on too.
    if (!row || !list.current?.contains(row) || event.defaultPrevented) return
    if (event.altKey || isComposing(event.nativeEvent) || isEditableTarget(target)) return
    if (event.ctrlKey || event.metaKey) {
      if (key !== 'a' || !onSelectAll) return
      event.preventDefault()
      return onSelectAll()
    }
    if (key === 'Home' || key === 'End') {
      event.preventDefault()
      return goToEnd(row, key)
    }
    const next = rowAt(row, key)
    // A row that is a button answers to its keys by itself.
    const part = target === row && row.localName !== 'button' && PRESSED_PARTS.get(key)
    if (next || part) event.preventDefault()
    next?.focus()
    if (part) row.querySelector<HTMLElement>(part)?.click()
  }
  /** Of a long run, only the rows in sight are there: so it scrolls first. */
  function goToEnd(row: HTMLElement, key: 'Home' | 'End') {
    const scroller = findScroller(row)
    if (scroller && list.current?.contains(scroller)) {
      scroller.scrollTop = key === 'Home' ? 0 : scroller.scrollHeight
    }
    requestAnimationFrame(() =>
      rowsIn(list.current)
        .at(key === 'Home' ? 0 : -1)
        ?.focus(),
    )
  }
  function rowAt(row: HTMLElement, key: string): HTMLElement | null {
    // In a table, the keys to the side scroll it.
    if (row.localName === 'tr' && !/Up|Down/.test(key)) return null
    const boxes = rowsIn(list.current).map((element) => {
      const { left, top } = element.getBoundingClientRect()
      return { element, left, top }
    })
    const from = boxes.find(({ element }) => element === row)
    const page = (findScroller(row)?.clientHeight ?? 0) - row.offsetHeight
    return (from && arrowStep(boxes, from, key, page)?.element) ?? null
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the rows in it have the focus
    <div
      ref={list}
      tabIndex={-1}
      onKeyDown={answerKey}
      onClickCapture={answerClick}
      className={cn('outline-none', className)}
      {...props}
    >
      <CurrentRow value={current}>{children}</CurrentRow>
    </div>
  )
}

/** A list with the focus is being replaced; the one that takes its place takes the focus too. */
let isHandingOver = false

/**
 * The row in the tab order: the one that had the focus last or was opened since. When it goes
 * away, the one that takes its place follows it, and gets the focus that would be lost with it.
 */
function useCurrentRow(list: RefObject<HTMLElement | null>) {
  const [current] = useState(createCurrentRow)

  useLayoutEffect(() => {
    const area = list.current!
    let rows: readonly HTMLElement[] = []
    let chosen: HTMLElement | undefined
    /** Until the person has been on a row, it is always the first. */
    let hasBeenThere = false
    let open: HTMLElement | undefined
    let focused: Element | undefined

    function choose(row: HTMLElement | undefined) {
      chosen = row
      current.set(row?.dataset.row ?? null)
    }
    function lookAgain() {
      const before = rows
      const wasOpen = open
      rows = rowsIn(area)
      open = rows.find((row) => row.hasAttribute('data-pane-active'))
      if (open && open !== wasOpen) {
        hasBeenThere = true
        choose(open)
      } else if (!hasBeenThere) choose(rows[0])
      else if (!chosen?.isConnected) choose(successor(before, chosen, rows))

      const isLost = focused?.isConnected === false && document.activeElement === document.body
      if (isLost) (chosen ?? area).focus({ preventScroll: true })
    }
    function noteFocus({ target }: FocusEvent) {
      focused = target as Element
      const row = focused.closest<HTMLElement>('[data-row]')
      if (!row) return
      hasBeenThere = true
      choose(row)
    }

    lookAgain()
    if (isHandingOver) (chosen ?? area).focus()
    const changes = new MutationObserver(lookAgain)
    changes.observe(area, {
      childList: true,
      subtree: true,
      attributeFilter: ['data-pane-active'],
    })
    area.addEventListener('focusin', noteFocus)
    return () => {
      changes.disconnect()
      area.removeEventListener('focusin', noteFocus)
      const { activeElement } = document
      // A button that is disabled while it works has lost the focus before it goes.
      const hasLostIt = activeElement === document.body && focused?.matches(':disabled') === true
      isHandingOver = hasLostIt || area.contains(activeElement)
      queueMicrotask(() => {
        isHandingOver = false
      })
    }
  }, [list, current])
  return current
}

/** What stands in the place of the one that has gone; another list starts with its first row. */
function successor(
  before: readonly HTMLElement[],
  gone: HTMLElement | undefined,
  rows: readonly HTMLElement[],
): HTMLElement | undefined {
  const above = gone && before.slice(0, before.indexOf(gone)).findLast((row) => row.isConnected)
  return rows[above ? rows.indexOf(above) + 1 : 0] ?? rows.at(-1)
}

function rowsIn(list: HTMLElement | null): HTMLElement[] {
  return [...(list?.querySelectorAll<HTMLElement>('[data-row]') ?? [])]
}
