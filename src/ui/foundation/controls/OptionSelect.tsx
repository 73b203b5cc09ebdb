import { type ComponentProps, useState } from 'react'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from './Select.tsx'

interface OptionSelectProps<Value>
  extends Omit<ComponentProps<typeof SelectTrigger>, 'value' | 'onChange' | 'children'> {
  value: Value
  options: readonly { value: Value; label: string }[]
  onChange: (value: Value) => void
  placeholder?: string
}

/** A choice from a plain list of texts; the rest goes to its SelectTrigger. */
export function OptionSelect<Value extends string | number | null>(
  props: OptionSelectProps<Value>,
) {
  const { value, options, onChange, placeholder, ...trigger } = props
  // Most are never opened. Who has come to one may also choose by typing, without opening it.
  const [isInUse, setInUse] = useState(false)
  return (
    <Select
      value={String(value)}
      onOpenChange={() => setInUse(true)}
      onValueChange={(next) => {
        const option = options.find(({ value }) => String(value) === next)
        if (option) onChange(option.value)
      }}
    >
      <SelectTrigger onFocusCapture={() => setInUse(true)} {...trigger}>
        <SelectValue placeholder={placeholder}>
          {options.find((option) => option.value === value)?.label}
        </SelectValue>
      </SelectTrigger>
      {isInUse && (
        <SelectContent>
          {options.map(({ value, label }) => (
            <SelectItem key={String(value)} value={String(value)}>
              {label}
            </SelectItem>
          ))}
        </SelectContent>
      )}
    </Select>
  )
}
