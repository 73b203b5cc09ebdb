import { type KeyboardEvent, useState } from 'react'
import {
  comboFromEvent,
  displayCombo,
  isForMoving,
} from '../../../../../shared/settings/shortcuts.ts'
import { cn } from '../../../../foundation/controls/cn.ts'
import { useOpenLayer } from '../../../../foundation/controls/layers.ts'
import { isComposing } from '../../../../foundation/controls/openLayers.ts'
import { isMac } from '../../../../foundation/platform.ts'

interface ShortcutRecorderProps {
  /** The id of the shortcut's name. */
  labelledBy: string
  combo: string
  /** The shortcut also works where text is typed: a key that types or edits can't be it alone. */
  whileEditing: boolean
  onRecord: (combo: string) => void
}

/** Shows a key combination; pressed, it takes the next one. */
export function ShortcutRecorder({
  labelledBy,
  combo,
  whileEditing,
  onRecord,
}: ShortcutRecorderProps) {
  const [isRecording, setRecording] = useState(false)
  const id = `${labelledBy}-keys`
  // Escape only ends the recording, and leaves the dialog open.
  useOpenLayer(isRecording, () => setRecording(false))

  function record(event: KeyboardEvent) {
    if (!isRecording) return
    if (event.key === 'Tab') return setRecording(false)
    event.preventDefault()
    event.stopPropagation()
    const recorded = comboFromEvent(event, isMac)
    // The Enter that began it may still be held down.
    if (recorded === null || event.repeat || isComposing(event.nativeEvent)) return
    if (isForMoving(recorded) || (whileEditing && isForText(event))) return
    setRecording(false)
    onRecord(recorded)
  }

  return (
    <button
      type="button"
      id={id}
      aria-labelledby={`${labelledBy} ${id}`}
      onClick={() => setRecording(true)}
      onKeyDown={record}
      onBlur={() => setRecording(false)}
      className={cn(
        'h-6.5 rounded-row border border-line-2 bg-outlined px-2 text-caption font-medium hover:bg-hover',
        isRecording && 'border-accent bg-tint text-accent hover:bg-tint',
      )}
    >
      {isRecording ? 'Press keys…' : displayCombo(combo, isMac)}
    </button>
  )
}

function isForText({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  return !ctrlKey && !metaKey && !altKey && !/^F\d/.test(key)
}
