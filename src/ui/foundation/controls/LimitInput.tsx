import {
  type ComponentProps,
  type FocusEvent,
  type KeyboardEvent,
  useEffect,
  useRef,
  useState,
} from 'react'
import { useLatestCallback } from '../useLatestCallback.ts'
import { cn } from './cn.ts'
import { Input } from './Input.tsx'

interface LimitInputProps extends Omit<ComponentProps<'input'>, 'value' | 'min' | 'max'> {
  value: number
  min: number
  max: number
  /**
   * What it gives is awaited: until then the field shows the new number, and then `value` again.
   * False refuses the number at once, also while the person is still in the field.
   */
  onCommit: (value: number) => unknown
  /** Wherever a number on the way to the wanted one would delete something. */
  commitOnDone?: boolean
}

/**
 * A whole number within limits. It is committed while it is typed, or with `commitOnDone` when
 * the person presses Enter or goes on to something else.
 */
export function LimitInput({
  value,
  min,
  max,
  onCommit,
  commitOnDone = false,
  className,
  ...props
}: LimitInputProps) {
  /** What has been typed; null while the field follows the value. */
  const [typed, setTyped] = useState<{ text: string } | null>(null)
  /** The last number that is on its way to be stored. */
  const sent = useRef<{ number: number; settled: Promise<unknown> }>(null)

  function wholeWithin(text: string): number | null {
    const number = text.trim() === '' ? Number.NaN : Number(text)
    return Number.isInteger(number) && number >= min && number <= max ? number : null
  }

  function commit(number: number) {
    const sending = { number, settled: Promise.resolve(onCommit(number)) }
    sent.current = sending
    sending.settled.then((answer) => {
      if (sent.current !== sending) return
      sent.current = null
      if (answer === false) setTyped(null)
    })
  }
  const commitNew = (number: number | null) => {
    if (number !== null && number !== (sent.current?.number ?? value)) commit(number)
  }

  function type(text: string) {
    setTyped({ text })
    const number = wholeWithin(text)
    if (!commitOnDone && number !== null) commit(number)
  }

  async function finish(text: string) {
    const whole = text.trim() === '' ? Number.NaN : Math.trunc(Number(text))
    // The least number would delete the most: whoever didn't ask for it keeps theirs.
    const isRefused = Number.isNaN(whole) || (commitOnDone && whole < min)
    const number = isRefused ? null : Math.min(Math.max(whole, min), max)
    const shown = number === null ? null : { text: String(number) }
    setTyped(shown)
    commitNew(number)
    await sent.current?.settled
    setTyped((held) => (held === shown ? null : held))
  }

  // A popover that closes takes the field away without leaving it first.
  const finishUnseen = useLatestCallback(() => {
    if (commitOnDone && typed) commitNew(wholeWithin(typed.text))
  })
  useEffect(() => finishUnseen, [finishUnseen])

  return (
    <Input
      type="number"
      min={min}
      max={max}
      value={typed?.text ?? value}
      onChange={(event) => type(event.target.value)}
      onBlur={(event: FocusEvent<HTMLInputElement>) => typed && finish(event.target.value)}
      onKeyDown={(event: KeyboardEvent<HTMLInputElement>) => {
        if (event.key === 'Enter') event.currentTarget.blur()
        else if (event.key === 'Escape' && typed) {
          event.preventDefault() // what was typed is taken back, and the field keeps the focus
          setTyped(null)
        }
      }}
      className={cn('h-8 w-16 tabular-nums', className)}
      {...props}
    />
  )
}
