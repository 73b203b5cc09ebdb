import { type PointerEvent, useState } from 'react'
import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { readStoredText, writeStored } from '../storedChoices.ts'

/** What fits into less may stay as narrow as it is. */
const MIN_COLUMN_WIDTH = 80

/** In pixels; a column that the person hasn't dragged has none. */
type ColumnWidths<Key extends string> = Readonly<Partial<Record<Key, number>>>

/** Column widths that the person drags; they are stored on this computer when a drag ends. */
export function useResizableColumns<Key extends string>(storageKey: string) {
  const [widths, setWidths] = useState(() => readWidths<Key>(storageKey))

  /** Gives what a press on the grip in a column's header does. */
  const startResize = (key: Key) => (press: PointerEvent<HTMLElement>) => {
    const grip = press.currentTarget
    const startWidth = grip.closest('th')?.offsetWidth
    if (press.button !== 0 || startWidth === undefined) return
    press.preventDefault()
    const narrowest = Math.min(MIN_COLUMN_WIDTH, startWidth)
    let dragged = widths
    grip.onpointermove = ({ clientX }) => {
      const width = Math.max(narrowest, startWidth + clientX - press.clientX)
      dragged = { ...widths, [key]: width }
      setWidths(dragged)
    }
    grip.onlostpointercapture = () => {
      grip.onpointermove = null
      writeStored(storageKey, JSON.stringify(dragged))
    }
    // The grip hears the pointer everywhere now, and keeps its shape for it.
    grip.setPointerCapture(press.pointerId)
  }
  return { widths, startResize }
}

function readWidths<Key extends string>(storageKey: string): ColumnWidths<Key> {
  const stored = parseStored(readStoredText(storageKey))
  return Object.fromEntries(
    Object.entries(stored).filter(([, width]) => typeof width === 'number'),
  ) as ColumnWidths<Key>
}

function parseStored(text: string | null): Record<string, unknown> {
  try {
    const stored: unknown = JSON.parse(text ?? '')
    return isPlainObject(stored) ? stored : {}
  } catch {
    return {}
  }
}
