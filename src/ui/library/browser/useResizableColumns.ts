import { type PointerEvent, useState } from 'react'
import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { readStoredText, writeStored } from '../../foundation/storedChoices.ts'

const MIN_COLUMN_WIDTH = 80

/** Column widths that the person drags; they are stored on this computer when a drag ends. */
export function useResizableColumns<Key extends string>(
  storageKey: string,
  startWidths: Readonly<Record<Key, number>>,
) {
  const [widths, setWidths] = useState(() => readWidths(storageKey, startWidths))

  /** Gives what a press on the grip in a column's header does. */
  const startResize = (key: Key) => (press: PointerEvent<HTMLElement>) => {
    press.preventDefault()
    const grip = press.currentTarget
    const startWidth = grip.closest('th')?.offsetWidth ?? widths[key]
    let dragged = widths
    grip.onpointermove = ({ clientX }) => {
      const width = Math.max(MIN_COLUMN_WIDTH, startWidth + clientX - press.clientX)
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

function readWidths<Key extends string>(
  storageKey: string,
  startWidths: Readonly<Record<Key, number>>,
): Record<Key, number> {
  const widths: Record<Key, number> = { ...startWidths }
  const stored = parseStored(readStoredText(storageKey))
  for (const key of Object.keys(widths) as Key[]) {
    const width = stored[key]
    if (typeof width === 'number') widths[key] = width
  }
  return widths
}

function parseStored(text: string | null): Record<string, unknown> {
  try {
    const stored: unknown = JSON.parse(text ?? '')
    return isPlainObject(stored) ? stored : {}
  } catch {
    return {}
  }
}
