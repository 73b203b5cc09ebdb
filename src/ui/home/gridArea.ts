import type { GridPos, WidgetSize } from '../../shared/home/widgets.ts'

/** The lines of the page's grid between which something lies; they count from 1. */
export function gridArea({ row, col }: GridPos, { rows, cols }: WidgetSize): string {
  return `${row + 1} / ${col + 1} / span ${rows} / span ${cols}`
}
