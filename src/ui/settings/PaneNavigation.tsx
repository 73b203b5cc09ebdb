import { type KeyboardEvent, useLayoutEffect, useRef } from 'react'
import { cn } from '../foundation/controls/cn.ts'
import {
  Select,
  SelectContent,
  SelectGroup,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '../foundation/controls/Select.tsx'
import { type PaneId, SETTINGS_GROUPS, SETTINGS_PANES } from '../foundation/settings/panes.ts'

interface PaneNavigationProps {
  current: PaneId
  onChoose: (pane: PaneId) => void
  className?: string
}

const GROUPS = SETTINGS_GROUPS.map(({ id, label }) => ({
  label,
  panes: SETTINGS_PANES.filter(({ group }) => group === id),
})).filter(({ panes }) => panes.length > 0)

/** One stop for the Tab key; the arrow keys choose. */
export function PaneList({ current, onChoose, className }: PaneNavigationProps) {
  const list = useRef<HTMLElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the keyboard follows the choice
  useLayoutEffect(() => {
    const focused = document.activeElement
    if (list.current?.contains(focused)) {
      list.current.querySelector<HTMLElement>('[aria-current]')?.focus()
    }
  }, [current])

  function answerKey(event: KeyboardEvent) {
    const step = event.key === 'ArrowDown' ? 1 : event.key === 'ArrowUp' ? -1 : 0
    if (step === 0) return
    event.preventDefault()
    const index = SETTINGS_PANES.findIndex(({ id }) => id === current)
    onChoose(SETTINGS_PANES.at((index + step) % SETTINGS_PANES.length)!.id)
  }

  return (
    <nav ref={list} aria-label="Settings sections" className={className}>
      {GROUPS.map(({ label, panes }) => (
        <div key={label} className="not-first:mt-3">
          <p className="px-2.5 py-1 text-caption font-medium text-text-3">{label}</p>
          {panes.map(({ id, label }) => (
            <button
              key={id}
              type="button"
              data-pane={id}
              aria-current={id === current ? 'page' : undefined}
              tabIndex={id === current ? 0 : -1}
              onKeyDown={answerKey}
              onClick={() => onChoose(id)}
              className={cn(
                'flex h-7 w-full items-center rounded-row px-2.5 text-text-2 hover:bg-hover hover:text-text',
                id === current && 'bg-press font-medium text-text hover:bg-press',
              )}
            >
              {label}
            </button>
          ))}
        </div>
      ))}
    </nav>
  )
}

/** The same where there is little room. */
export function PaneMenu({ current, onChoose, className }: PaneNavigationProps) {
  return (
    <Select value={current} onValueChange={(pane) => onChoose(pane as PaneId)}>
      <SelectTrigger aria-label="Settings section" className={cn('h-8', className)}>
        <SelectValue />
      </SelectTrigger>
      <SelectContent>
        {GROUPS.map(({ label, panes }) => (
          <SelectGroup key={label} label={label}>
            {panes.map(({ id, label }) => (
              <SelectItem key={id} value={id}>
                {label}
              </SelectItem>
            ))}
          </SelectGroup>
        ))}
      </SelectContent>
    </Select>
  )
}
