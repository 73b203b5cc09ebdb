import type { ChoiceOption } from './runtimeFields.ts'

/** An option in an open list: what it is called, then what it stands for. */
export function ChoiceOptionText({ value, label }: ChoiceOption) {
  if (!label)
    return (
      // Long values often begin alike.
      <span dir="auto" className="line-clamp-4 wrap-anywhere">
        {value}
      </span>
    )
  return (
    <span className="flex min-w-0 flex-1 items-baseline gap-2">
      <span dir="auto" className="max-w-[60%] shrink-0 truncate">
        {label}
      </span>
      <span dir="auto" className="truncate text-caption text-text-3">
        {value}
      </span>
    </span>
  )
}

/** The option in a closed field. */
export function ChosenValueText({ value, label }: ChoiceOption) {
  if (!label)
    return (
      <span dir="auto" className="truncate">
        {value}
      </span>
    )
  return (
    <span className="flex min-w-0 items-baseline gap-2">
      <span dir="auto" className="truncate">
        {value}
      </span>
      <span dir="auto" className="max-w-[40%] shrink-0 truncate text-caption text-text-3">
        {label}
      </span>
    </span>
  )
}

export function choiceTitle({ value, label }: ChoiceOption): string {
  return label ? `${label}: ${value}` : value
}
