import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { Group, useGroupRef } from 'react-resizable-panels'
import { cn } from '../foundation/controls/cn.ts'
import { keepFocus } from '../foundation/controls/keepFocus.ts'
import { ResizableHandle, ResizablePanel } from '../foundation/controls/Resizable.tsx'
import { readStoredText, writeStored } from '../foundation/storedChoices.ts'

// To look for an open item styles both panes anew each time: only windows so narrow, with the
// sidebar, have the rules for it.
const LIST_AND_PANE = cn(
  '@max-[560px]/panes:*:grow! @max-[560px]/panes:*:data-separator:hidden',
  'max-[800px]:@max-[560px]/panes:not-has-data-detail-pane:*:last:hidden!',
  'max-[800px]:@max-[560px]/panes:has-data-detail-pane:flex-col-reverse!',
  'max-[800px]:@max-[560px]/panes:has-data-detail-pane:*:first:not-has-data-above-dock:hidden!',
  // Without boxes around it, the dock stands in the group as it did in the list's pane.
  'max-[800px]:@max-[560px]/panes:has-data-detail-pane:[&_:has([data-above-dock])]:contents!',
  'max-[800px]:@max-[560px]/panes:has-data-detail-pane:[&_[data-above-dock]]:hidden',
)

/** In pixels: a text can still be written in it. */
const NARROWEST_PANE = 280
/** The pane's part of the room in a narrower window, unless the person gave it more. */
const FAIR_SHARE = 0.4

interface ListAndPaneGroupProps {
  /** Under this name, the width that the person gives the pane is remembered. */
  name: string
  /** That of the pane until then. */
  firstWidth: number | string
  maxList: string
  list: ReactNode
  /** Shows the open item: as wide as before in a wider window, and with its share of a narrower one. */
  pane: ReactNode
}

/**
 * A list and its detail pane beside each other. Where there is no room for both, as when the window
 * is zoomed, the open item takes the place of the list until it is closed. What is docked below a
 * list that is marked with `data-above-dock` is then docked below the item.
 */
export function ListAndPaneGroup({ name, firstWidth, maxList, list, pane }: ListAndPaneGroupProps) {
  const area = useRef<HTMLDivElement>(null)
  const group = useGroupRef()
  /** The pane's width, and the room that there was for both when it was given. */
  const given = useRef(readStoredText(name)?.split(' ').map(Number))
  useLayoutEffect(() => {
    const observer = new ResizeObserver(() => {
      const room = area.current!.clientWidth
      const { pane: current } = group.current!.getLayout()
      // Out of sight, there is no room.
      if (!room || !current) return
      given.current ??= [(current / 100) * room, room]
      const [width = 0, formerRoom = 0] = given.current
      const pane = 100 * Math.min(width / room, Math.max(width / formerRoom, FAIR_SHARE))
      group.current!.setLayout({ list: 100 - pane, pane })
    })
    observer.observe(area.current!)
    return () => observer.disconnect()
  }, [group])
  return (
    <div ref={area} className="@container/panes min-h-0 flex-1">
      <Group
        groupRef={group}
        className={LIST_AND_PANE}
        onLayoutChanged={(layout, { isUserInteraction }) => {
          if (!isUserInteraction) return
          // After a key, the pane itself is as wide as before until the next drawing.
          const room = area.current!.clientWidth
          given.current = [(layout.pane! / 100) * room, room]
          writeStored(name, given.current.join(' '))
        }}
      >
        <ResizablePanel id="list" minSize="40%" maxSize={maxList}>
          {list}
        </ResizablePanel>
        <ResizableHandle />
        <ResizablePanel
          id="pane"
          defaultSize={given.current?.[0] ?? firstWidth}
          minSize={NARROWEST_PANE}
        >
          {pane}
        </ResizablePanel>
      </Group>
    </div>
  )
}

interface DetailPaneProps {
  /** Its accessible name: that of the item in it. */
  label: string
  children: ReactNode
}

/**
 * What stands beside a list and shows one of its items. Another `key` for other content lets the
 * keyboard go on in it.
 */
export function DetailPane({ label, children }: DetailPaneProps) {
  return (
    <section
      ref={keepFocus}
      tabIndex={-1}
      data-detail-pane
      aria-label={label}
      className="relative h-full [container:pane/size] outline-none after:pointer-events-none after:absolute after:inset-0 after:z-20 after:border after:border-accent after:opacity-0 focus-visible:after:opacity-100"
    >
      {children}
    </section>
  )
}

/** Says what to do while nothing is open. */
export function EmptyDetailPane({ children }: { children: string }) {
  return (
    <p className="flex h-full items-center justify-center px-5 pb-[12%] text-center text-text-3">
      {children}
    </p>
  )
}
