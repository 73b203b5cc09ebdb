import { type ReactNode, useEffect, useEffectEvent, useId } from 'react'
import { isValidVariableName } from '../../shared/text/variables.ts'
import { pasteValue } from '../editors/pasting/pasteValue.ts'
import { CheckField } from '../foundation/controls/CheckField.tsx'
import { FieldError } from '../foundation/controls/FieldError.tsx'
import { Input } from '../foundation/controls/Input.tsx'
import { Label } from '../foundation/controls/Label.tsx'
import { Textarea } from '../foundation/controls/Textarea.tsx'
import { variableBox } from '../foundation/controls/variableBraces.ts'
import { dateLabel } from '../foundation/dates.ts'
import type { NewVariable } from '../foundation/state/screens.ts'
import type { NewPlace } from '../items/form/useNewPlace.ts'
import { LocationField } from '../library/folders/LocationField.tsx'
import { VariableChoicesEditor } from './VariableChoicesEditor.tsx'
import { asksFromList, switchList, type VariableDraft } from './variableDraft.ts'

interface VariableFieldsProps {
  draft: VariableDraft
  onChange: (change: Partial<VariableDraft>) => void
  /** Only of a new one. */
  newPlace: NewPlace | null
  start: NewVariable | null
  updatedAt: string | undefined
}

export function VariableFields({
  draft,
  onChange,
  newPlace,
  start,
  updatedAt,
}: VariableFieldsProps) {
  const { description, runtime, hasDefault, hasChoices } = draft
  const id = useId()
  const valueId = `${id}-value`
  const goToValue = useEffectEvent(() => start && document.getElementById(valueId)?.focus())
  useEffect(() => {
    goToValue()
  }, [])
  return (
    <div className="flex min-h-0 flex-1 flex-col gap-3 scrolls-4 pt-1 pb-4">
      <NameField draft={draft} onChange={onChange} hasFocus={newPlace !== null && !start} />
      {newPlace && (
        <LocationField place={newPlace.place} onChange={newPlace.choosePlace} withFolders={false} />
      )}
      <div className="flex flex-col gap-1.5">
        <Label htmlFor={`${id}-description`}>Description</Label>
        <Textarea
          id={`${id}-description`}
          rows={2}
          placeholder="What this variable is for…"
          value={description}
          onChange={(event) => onChange({ description: event.target.value })}
        />
      </div>
      <CheckField
        label="Ask me each time"
        help={
          !runtime
            ? 'Always the same value, filled in for you.'
            : `You ${hasChoices ? 'pick' : 'type'} a value every time you copy something that uses this variable.`
        }
        checked={runtime}
        onChange={(runtime) => onChange({ runtime })}
      />
      {runtime && (
        <div className="flex flex-col gap-2 pl-6.25">
          <CheckField
            label="Choose from a list"
            checked={hasChoices}
            onChange={(hasChoices) => onChange(switchList(draft, hasChoices))}
          />
          {!hasChoices && (
            <CheckField
              label="Use a default value"
              checked={hasDefault}
              onChange={(hasDefault) => onChange({ hasDefault })}
            />
          )}
        </div>
      )}
      {asksFromList(draft) ? (
        <VariableChoicesEditor draft={draft} onChange={onChange} />
      ) : (
        (!runtime || hasDefault) && <ValueField id={valueId} draft={draft} onChange={onChange} />
      )}
      {updatedAt && <p className="text-caption text-text-3">Updated {dateLabel(updatedAt)}</p>}
    </div>
  )
}

function NameField({
  draft: { name },
  onChange,
  hasFocus,
}: Pick<VariableFieldsProps, 'draft' | 'onChange'> & { hasFocus: boolean }) {
  const id = useId()
  const trimmed = name.trim()
  const isValid = isValidVariableName(name)
  return (
    <div className="flex flex-col gap-1.5">
      <Label htmlFor={id}>Name</Label>
      <Input
        id={id}
        autoFocus={hasFocus}
        placeholder="e.g. Company Name"
        aria-invalid={trimmed !== '' && !isValid}
        value={name}
        onChange={(event) => onChange({ name: event.target.value })}
      />
      {trimmed !== '' && !isValid && (
        <FieldError>{"Name can't be empty or contain { or }."}</FieldError>
      )}
      {isValid && (
        <Help>
          Use it as <code>{`{{${trimmed}}}`}</code>
        </Help>
      )}
    </div>
  )
}

interface ValueFieldProps extends Pick<VariableFieldsProps, 'draft' | 'onChange'> {
  id: string
}

/** The value, or the text that is offered first when the variable asks. */
function ValueField({ id, draft: { runtime, value }, onChange }: ValueFieldProps) {
  return (
    <div className="flex flex-col gap-1.5">
      <Label htmlFor={id}>{runtime ? 'Default value' : 'Value'}</Label>
      <Textarea
        {...variableBox}
        id={id}
        rows={6}
        value={value}
        onChange={(event) => onChange({ value: event.target.value })}
        onPaste={pasteValue}
      />
      <Help>
        {runtime ? (
          'This is filled in for you each time. You can change it before copying.'
        ) : (
          <>
            A value can reference another variable too, e.g. <code>{'{{other variable}}'}</code>.
          </>
        )}
      </Help>
    </div>
  )
}

function Help({ children }: { children: ReactNode }) {
  return <p className="text-caption wrap-anywhere text-text-3">{children}</p>
}
