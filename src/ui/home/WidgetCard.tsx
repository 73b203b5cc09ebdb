import { GripVertical, Settings, X } from 'lucide-react'
import { type PointerEvent, type ReactNode, useId, useState } from 'react'
import {
  footprintOf,
  type HomeWidget,
  RESIZABLE_WIDGETS,
  WIDGET_TYPE_LABELS,
  type WidgetType,
} from '../../shared/home/widgets.ts'
import { cn } from '../foundation/controls/cn.ts'
import { IconButton } from '../foundation/controls/IconButton.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../foundation/controls/Popover.tsx'
import { useTakeHold } from '../foundation/dragging/DragArea.tsx'
import { QUIET } from '../foundation/table/quiet.ts'
import { gridArea } from './gridArea.ts'
import type { HeldWidget } from './useDropPreview.ts'
import type { HomeLayout } from './useHomeLayout.ts'
import { HeaderSlotProvider } from './WidgetHeaderSlot.tsx'
import { WidgetOptions } from './WidgetOptions.tsx'

interface WidgetCardProps {
  widget: HomeWidget
  layout: HomeLayout
  /** What the widget shows. */
  children: ReactNode
}

/**
 * The frame of a widget. What it holds adapts to the card's own width, `@container/widget`: its
 * column may be as narrow as the window makes it.
 */
export function WidgetCard({ widget, layout, children }: WidgetCardProps) {
  const { id, type, config, gridPos } = widget
  const titleId = useId()
  const [slot, setSlot] = useState<HTMLElement | null>(null)
  const takeHold = useTakeHold<HeldWidget>()
  const name = WIDGET_TYPE_LABELS[type]
  const title = config.sankeyReversed && type === 'sankey' ? 'Prompts → Blocks' : name
  // Charts have their search there.
  const hasSlot = RESIZABLE_WIDGETS[type] !== undefined

  function takeCard(event: PointerEvent<HTMLElement>) {
    const card = event.currentTarget.closest<HTMLElement>('[data-widget]')!
    const { left, top } = card.getBoundingClientRect()
    const grip = { x: event.clientX - left, y: event.clientY - top }
    takeHold(event, { id, type, card, grip })
  }

  return (
    <section
      ref={leaveFocusToGrid}
      aria-labelledby={titleId}
      data-widget={id}
      style={{ gridArea: gridArea(gridPos, footprintOf(widget, layout.grid.columns)) }}
      className="group/entry @container/widget relative z-1 flex min-h-0 min-w-0 flex-col rounded-card border border-line bg-card hover:border-line-2 has-data-dragging:z-3 has-data-dragging:opacity-40"
    >
      <div
        className={cn(
          'flex min-h-10 shrink-0 items-center gap-x-2 pt-2 pr-2 pb-1 pl-4',
          hasSlot && '@max-[24rem]/widget:flex-wrap',
        )}
      >
        <Grip name={name} onPointerDown={takeCard} />
        <h2
          dir="auto"
          id={titleId}
          title={title}
          onPointerDown={takeCard}
          className={cn(
            'min-w-0 flex-1 cursor-grab truncate font-semibold select-none',
            hasSlot && CHART_TITLE,
          )}
        >
          {title}
        </h2>
        {hasSlot && <div ref={setSlot} className={CHART_SLOT} />}
        <div
          className={cn(
            'flex shrink-0 justify-end',
            // Until they are wanted, the title has their room.
            hasSlot ? CHART_BUTTONS : 'absolute top-2 right-2 rounded-row bg-card',
            QUIET_PARTS,
          )}
        >
          <OptionsButton widget={widget} layout={layout} name={name} />
          <IconButton
            label={`Remove ${name} widget`}
            hint="Remove"
            size="icon-row"
            onClick={() => layout.removeWidget(id)}
          >
            <X aria-hidden />
          </IconButton>
        </div>
      </div>
      <div className="flex min-h-0 flex-1 flex-col">
        <HeaderSlotProvider value={slot}>{children}</HeaderSlotProvider>
      </div>
    </section>
  )
}

// The search of a chart: on a line of its own, then between title and buttons, then in the middle.
const CHART_TITLE = '@min-[24rem]/widget:@max-[36rem]/widget:flex-none'
const CHART_SLOT =
  'flex justify-center @max-[24rem]/widget:order-last @max-[24rem]/widget:w-full @max-[24rem]/widget:pr-2 @min-[24rem]/widget:@max-[36rem]/widget:min-w-0 @min-[24rem]/widget:@max-[36rem]/widget:flex-1 @min-[36rem]/widget:w-55'
const CHART_BUTTONS = '@min-[36rem]/widget:flex-1'

/** They also show while the panel that they have opened is there. */
const QUIET_PARTS = `${QUIET} has-aria-expanded:opacity-100`

interface GripProps {
  name: string
  onPointerDown: (event: PointerEvent<HTMLElement>) => void
}

/** Shows that the card can be dragged, which its title does too. */
function Grip({ name, onPointerDown }: GripProps) {
  return (
    <span
      role="img"
      aria-label={`Drag to move ${name} widget`}
      title="Drag to move"
      onPointerDown={onPointerDown}
      className={cn(
        'absolute top-2 left-0 flex h-7 w-4 cursor-grab touch-none items-center justify-center text-control select-none',
        QUIET,
      )}
    >
      <GripVertical aria-hidden className="size-3.5" />
    </span>
  )
}

const OPTIONS_WIDTHS: Partial<Record<WidgetType, string>> = { quickLaunch: 'w-76', graph: 'w-96' }

interface OptionsButtonProps {
  widget: HomeWidget
  layout: HomeLayout
  name: string
}

function OptionsButton({ widget, layout, name }: OptionsButtonProps) {
  const isQuickLaunch = widget.type === 'quickLaunch'
  const verb = isQuickLaunch ? 'Customize' : 'Configure'
  return (
    <Popover>
      <PopoverTrigger asChild>
        <IconButton label={`${verb} ${name} widget`} hint={verb} size="icon-row">
          <Settings aria-hidden />
        </IconButton>
      </PopoverTrigger>
      <PopoverContent
        aria-label={`${name}: options`}
        className={OPTIONS_WIDTHS[widget.type] ?? 'w-68'}
      >
        <WidgetOptions widget={widget} layout={layout} />
      </PopoverContent>
    </Popover>
  )
}

/** When a card goes with the focus in it, the keyboard goes on from its neighbours. */
function leaveFocusToGrid(card: HTMLElement | null) {
  return () => {
    if (card?.contains(document.activeElement)) {
      card.parentElement?.focus({ preventScroll: true })
    }
  }
}
