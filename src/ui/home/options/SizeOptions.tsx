/*
 * Renders steppers for a widget's width and height, with an error line under them. A step asks the
 * layout to resize the widget, and the answer decides whether the error shows and is also passed
 * back to the stepper. The sizes come from the widget and the layout's grid, not from state kept
 * here.
 */
import { useState } from 'react'
import {
  footprintOf,
  type HomeWidget,
  RESIZABLE_WIDGETS,
  type WidgetSize,
} from '../../../shared/home/widgets.ts'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { SizeStepper } from '../../foundation/controls/SizeStepper.tsx'
import type { HomeLayout } from '../useHomeLayout.ts'

/** How many cells a chart covers; the widgets around it make room where they can. */
export function SizeOptions({ widget, layout }: { widget: HomeWidget; layout: HomeLayout }) {
  const { grid, resizeWidget } = layout
  const [isRefused, setIsRefused] = useState(false)
  const min = RESIZABLE_WIDGETS[widget.type]?.min
  // Types without an entry in RESIZABLE_WIDGETS have no minimum and get no steppers. The useState
  // above must stay before this return, since React needs the same hooks at each render.
  if (!min) return null
  const size = footprintOf(widget, grid.columns)

  async function resize(change: Partial<WidgetSize>) {
    const hasRoom = await resizeWidget(widget.id, change)
    setIsRefused(!hasRoom)
    return hasRoom
  }

  return (
    <div className="flex flex-col gap-1">
      <SizeStepper
        id={`${widget.id}-width`}
        label="Width (columns)"
        noun="width"
        value={size.cols}
        min={min.cols}
        max={grid.columns}
        onChange={(cols) => resize({ cols })}
      />
      <SizeStepper
        id={`${widget.id}-height`}
        label="Height (rows)"
        noun="height"
        value={size.rows}
        min={min.rows}
        max={grid.rows}
        onChange={(rows) => resize({ rows })}
      />
      <FieldError>
        {isRefused &&
          'Not enough room on Home for this size. Remove a widget or add rows or columns in Settings → Features.'}
      </FieldError>
    </div>
  )
}
