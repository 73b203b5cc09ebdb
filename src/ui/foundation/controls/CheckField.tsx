import { useId } from 'react'
import { Checkbox } from './Checkbox.tsx'

interface CheckFieldProps {
  label: string
  /** Under the label: what it means to have it ticked, or not. */
  help?: string | undefined
  checked: boolean
  onChange: (checked: boolean) => void
  id?: string
}

/** A check box of a form. */
export function CheckField({ label, help, checked, onChange, id: givenId }: CheckFieldProps) {
  const ownId = useId()
  const id = givenId ?? ownId
  return (
    <div className="flex items-start gap-2.5">
      <Checkbox
        id={id}
        aria-describedby={help && `${id}-help`}
        checked={checked}
        onCheckedChange={onChange}
        className="mt-0.75"
      />
      <div>
        <label htmlFor={id}>{label}</label>
        {help && (
          <p id={`${id}-help`} className="text-caption text-text-3">
            {help}
          </p>
        )}
      </div>
    </div>
  )
}
