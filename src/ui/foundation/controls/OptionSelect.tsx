import type { ComponentProps } from 'react'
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
  return (
    <Select
      value={String(value)}
      onValueChange={(next) => {
        const option = options.find(({ value }) => String(value) === next)
        if (option) onChange(option.value)
      }}
    >
      <SelectTrigger {...trigger}>
        <SelectValue placeholder={placeholder} />
      </SelectTrigger>
      <SelectContent>
        {options.map(({ value, label }) => (
          <SelectItem key={String(value)} value={String(value)}>
            {label}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}
