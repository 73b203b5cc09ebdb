import { useRef, useState } from 'react'
import { Input } from '../../../foundation/controls/Input.tsx'
import { isComposing } from '../../../foundation/controls/openLayers.ts'
import type { SettingId } from '../../../foundation/settings/panes.ts'
import { SettingRow } from '../../../foundation/settings/SettingRow.tsx'
import { useLibraries } from '../../../foundation/state/useLibraries.tsx'
import { takeTurns } from '../../../foundation/takeTurns.ts'

const MAX_NAME_LENGTH = 80

interface ProfileFieldProps {
  id: SettingId
  /** Empty while no name is set. */
  value: string
  /** What others see until then. */
  unsetNote: string
  onSave: (name: string) => Promise<unknown>
}

/** A name that others see; without one they see a default, which never stands in the field. */
export function ProfileField({ id, value, unsetNote, onSave }: ProfileFieldProps) {
  const { refresh } = useLibraries()
  /** Null: the name as it is, which may come from another of the person's computers meanwhile. */
  const [typed, setTyped] = useState<string | null>(null)
  const [isSaved, setSaved] = useState(false)
  /** The last name that was sent, until `value` has caught up with it. */
  const sent = useRef<string>(null)
  const [inTurn] = useState(takeTurns)
  const text = typed ?? value

  async function save() {
    if (text === (sent.current ?? value)) return
    sent.current = text
    const follow = () => {
      if (sent.current !== text) return
      sent.current = null
      setTyped((latest) => (latest === text ? null : latest))
    }
    try {
      await inTurn(() => onSave(text))
    } catch {
      if (sent.current === text) sent.current = null
      return // it just doesn't say that it is saved
    }
    setSaved(true)
    refresh().then(follow, () => {}) // the next one catches up
  }

  const note = [!value && !text && unsetNote, isSaved && 'Saved.'].filter(Boolean).join(' ')
  return (
    <SettingRow
      id={id}
      htmlFor={id}
      control={
        <Input
          id={id}
          value={text}
          maxLength={MAX_NAME_LENGTH}
          autoComplete="off"
          spellCheck={false}
          onChange={(event) => {
            setTyped(event.target.value)
            setSaved(false)
          }}
          onBlur={save}
          onKeyDown={(event) => {
            if (event.key === 'Enter') event.currentTarget.blur()
            else if (event.key === 'Escape' && typed !== null && !isComposing(event.nativeEvent)) {
              event.preventDefault() // what was typed is taken back, and the field keeps the focus
              setTyped(null)
            }
          }}
          className="h-8 w-52"
        />
      }
    >
      {/* Its line stays while it is empty, so that nothing below moves while one types. */}
      <p role="status" className="mt-1.5 min-h-4 text-caption text-text-3">
        {note}
      </p>
    </SettingRow>
  )
}
