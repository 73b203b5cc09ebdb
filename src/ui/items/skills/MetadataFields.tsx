import { Plus, Trash2 } from 'lucide-react'
import { useId, useState } from 'react'
import { Button } from '../../foundation/controls/Button.tsx'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import { Input } from '../../foundation/controls/Input.tsx'
import { focusBefore } from '../../foundation/controls/keepFocus.ts'
import { duplicateMetadataKeys, type MetadataRow, newMetadataRow } from './frontMatter.ts'
import { MessageLines } from './MessageLines.tsx'
import type { SkillCardMessage } from './messages.ts'
import { PLAIN_FIELD } from './SkillTextField.tsx'

interface MetadataFieldsProps {
  rows: readonly MetadataRow[]
  onChange: (rows: readonly MetadataRow[]) => void
  messages: readonly SkillCardMessage[]
}

export function MetadataFields({ rows, onChange, messages }: MetadataFieldsProps) {
  const id = useId()
  /** The row that writing goes on in. */
  const [added, setAdded] = useState('')
  const change = (row: MetadataRow) => onChange(rows.map((it) => (it.id === row.id ? row : it)))
  function add() {
    const row = newMetadataRow()
    setAdded(row.id)
    onChange([...rows, row])
  }
  return (
    <fieldset aria-labelledby={id} className="flex min-w-0 flex-col gap-1.5">
      <div className="flex items-center gap-3">
        <span id={id} className="text-caption font-strong">
          Metadata
        </span>
        <Button variant="outline" size="row" aria-label="Add metadata" onClick={add}>
          <Plus aria-hidden />
          Add
        </Button>
      </div>
      {rows.length > 0 && (
        <div
          aria-hidden
          className="grid grid-cols-[1fr_2fr_1.75rem] gap-2 text-caption text-text-3"
        >
          <span>Name</span>
          <span>Value</span>
        </div>
      )}
      {rows.map((row, index) => (
        <div key={row.id} className="grid grid-cols-[1fr_2fr_1.75rem] items-center gap-2">
          <Input
            {...PLAIN_FIELD}
            autoFocus={row.id === added}
            aria-label={`Metadata name ${index + 1}`}
            value={row.key}
            onChange={(event) => change({ ...row, key: event.target.value })}
            className="h-8 font-mono text-small"
          />
          <Input
            {...PLAIN_FIELD}
            aria-label={`Metadata value ${index + 1}`}
            value={row.value}
            onChange={(event) => change({ ...row, value: event.target.value })}
            className="h-8 font-mono text-small"
          />
          <IconButton
            label={`Remove metadata ${index + 1}`}
            hint="Remove"
            size="icon-row"
            onClick={(event) => {
              focusBefore(event.currentTarget.parentElement)
              onChange(rows.filter((it) => it.id !== row.id))
            }}
          >
            <Trash2 aria-hidden />
          </IconButton>
        </div>
      ))}
      {duplicateMetadataKeys(rows).map((name) => (
        <FieldError key={name}>
          ‘{name}’ is used more than once. Only the last one is kept.
        </FieldError>
      ))}
      <MessageLines messages={messages} />
    </fieldset>
  )
}
