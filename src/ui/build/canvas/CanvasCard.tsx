import { ChevronDown, ChevronUp, GripVertical, X } from 'lucide-react'
import type { PointerEvent, ReactNode } from 'react'
import { cn } from '../../foundation/controls/cn.ts'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import { RowControls, useRowTabIndex } from '../../foundation/controls/rowControls.ts'
import { useTakeHold } from '../../foundation/dragging/DragArea.tsx'
import type { Icon } from '../../foundation/Icon.ts'
import { useRovingRow } from '../../foundation/table/RovingRows.tsx'
import type { BuildChange } from '../composition/build.ts'
import { moveEntry, removeEntry } from '../composition/changes.ts'
import type { DraggedCard } from './dragOntoCanvas.ts'

/** What every card gets from the canvas. */
export interface CardPlace {
  instanceId: string
  /** From 0, among all cards. */
  index: number
  isLast: boolean
  /** Always the same function. */
  change: (change: BuildChange) => void
}

interface CanvasCardProps extends CardPlace {
  /** What stands on it. */
  noun: 'block' | 'step'
  name: string
  /** Names the button that takes it away. */
  removal: { label: string; hint: string }
  /** The first line: the name and what goes with it. */
  head: ReactNode
  /** Before the button that removes the card. */
  actions?: ReactNode
  className?: string
  children?: ReactNode
}

/** A card of the canvas, with all that moves it or takes it away. */
export function CanvasCard({
  instanceId,
  index,
  isLast,
  change,
  noun,
  name,
  removal,
  head,
  actions,
  className,
  children,
}: CanvasCardProps) {
  const takeHold = useTakeHold<DraggedCard>()
  function takeByGrip(event: PointerEvent) {
    const isOnGrip = event.target instanceof Element && event.target.closest('[data-grip]')
    if (isOnGrip) takeHold(event, { name, from: 'canvas', instanceId })
  }
  const roving = useRovingRow(instanceId)
  return (
    <li
      {...roving}
      aria-label={name}
      data-canvas-entry={instanceId}
      onPointerDown={takeByGrip}
      className={cn(
        'relative flex gap-2 rounded-card border bg-card py-2.5 pr-2.5 pl-1.5 data-dragging:opacity-40',
        className,
      )}
    >
      <RowControls value={roving.tabIndex}>
        <div className="flex w-5 shrink-0 flex-col items-center">
          <span
            data-grip
            title="Drag to move"
            className="flex h-6 w-5 cursor-grab touch-none items-center justify-center text-control"
          >
            <GripVertical aria-hidden className="size-3.5" />
          </span>
          <MoveButton
            label={`Move ${noun} up`}
            icon={ChevronUp}
            isAtEnd={index === 0}
            onMove={() => change(moveEntry(instanceId, -1))}
          />
          <MoveButton
            label={`Move ${noun} down`}
            icon={ChevronDown}
            isAtEnd={isLast}
            onMove={() => change(moveEntry(instanceId, 1))}
          />
        </div>
        <div className="@container/pane flex min-w-0 flex-1 flex-col gap-1.5">
          {/* On a narrow card, several buttons would leave nothing for the name: they stand below. */}
          <div className="flex min-h-7 items-start gap-2 @max-[220px]/pane:flex-wrap @max-[220px]/pane:gap-y-0">
            <span className="mt-1 flex size-5 shrink-0 items-center justify-center rounded-full border border-line-2 text-caps text-text-2 tabular-nums">
              {index + 1}
            </span>
            <div className="flex min-h-7 min-w-0 flex-1 flex-wrap items-center gap-x-2 gap-y-1.5">
              {head}
            </div>
            <div
              className={cn(
                'flex shrink-0',
                actions && '@max-[220px]/pane:basis-full @max-[220px]/pane:justify-end',
              )}
            >
              {actions}
              <IconButton
                size="icon-row"
                label={removal.label}
                hint={removal.hint}
                onClick={() => change(removeEntry(instanceId))}
              >
                <X aria-hidden />
              </IconButton>
            </div>
          </div>
          {children}
        </div>
      </RowControls>
    </li>
  )
}

interface MoveButtonProps {
  label: string
  icon: Icon
  isAtEnd: boolean
  onMove: () => void
}

function MoveButton({ label, icon: Icon, isAtEnd, onMove }: MoveButtonProps) {
  return (
    <button
      type="button"
      tabIndex={useRowTabIndex()}
      data-moves-row
      aria-label={label}
      // Disabled, it would lose the focus when it has brought the card to the end.
      aria-disabled={isAtEnd}
      onClick={() => isAtEnd || onMove()}
      className="flex size-5 items-center justify-center rounded-chip text-text-2 hover:bg-hover aria-disabled:cursor-default aria-disabled:bg-transparent aria-disabled:opacity-30"
    >
      <Icon aria-hidden className="size-3.5" />
    </button>
  )
}
