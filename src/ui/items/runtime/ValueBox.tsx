import { type ComponentProps, type KeyboardEvent, useState } from 'react'
import { pasteValue } from '../../editors/pasting/pasteValue.ts'
import { isForOthers } from '../../foundation/controls/shortcutPress.ts'
import { Textarea } from '../../foundation/controls/Textarea.tsx'
import { FieldOptions, nextOption, optionId } from '../FieldOptions.tsx'

interface ValueBoxProps extends Pick<ComponentProps<typeof Textarea>, 'ref'> {
  id: string
  value: string
  onChange: (value: string) => void
  /** Values used before: the down arrow opens their list, as a browser does it for a box of one line. */
  offered: readonly string[]
  onChoose: (value: string) => void
  /** Enter was pressed, and chose nothing from the list. */
  onEnter: () => void
}

/** A text box that grows with what is typed. */
export function ValueBox({
  id,
  value,
  onChange,
  offered,
  onChoose,
  onEnter,
  ...props
}: ValueBoxProps) {
  /** The row of the list that the keyboard is on; -1: it is closed. */
  const [current, setCurrent] = useState(-1)
  const isOpen = current !== -1
  const listId = `${id}-before`
  const close = () => setCurrent(-1)
  function choose(chosen: string) {
    close()
    onChoose(chosen)
  }

  function answerKey(event: KeyboardEvent<HTMLTextAreaElement>) {
    const { key, shiftKey, ctrlKey, metaKey, altKey, currentTarget } = event
    if (shiftKey || isForOthers(event)) return
    if (key === 'Enter') {
      event.preventDefault()
      if (isOpen) choose(offered[current]!)
      else onEnter()
    } else if (key === 'ArrowDown' || (key === 'ArrowUp' && isOpen)) {
      const opens =
        offered.length > 0 && !ctrlKey && !metaKey && !altKey && hasOneLine(currentTarget)
      if (!isOpen && !opens) return
      event.preventDefault()
      setCurrent(nextOption(current, key === 'ArrowDown' ? 1 : -1, offered.length))
    }
  }

  return (
    <FieldOptions
      id={listId}
      label="Values used before"
      options={
        isOpen
          ? offered.map((it) => ({ value: it, title: it, content: <Offered value={it} /> }))
          : []
      }
      current={current}
      onPoint={setCurrent}
      onChoose={choose}
      onClose={close}
    >
      <Textarea
        {...props}
        id={id}
        value={value}
        rows={1}
        enterKeyHint="next"
        aria-controls={isOpen ? listId : undefined}
        aria-activedescendant={isOpen ? optionId(listId, current) : undefined}
        onChange={(event) => {
          close()
          onChange(event.target.value)
        }}
        onPaste={pasteValue}
        onKeyDown={answerKey}
        onBlur={close}
        className="field-sizing-content max-h-[40dvh] min-h-9 resize-none"
      />
    </FieldOptions>
  )
}

function Offered({ value }: { value: string }) {
  return (
    <span dir="auto" className="line-clamp-4 wrap-anywhere">
      {value}
    </span>
  )
}

/** In several, be they wrapped, the arrow leads to the next one. */
function hasOneLine(box: HTMLTextAreaElement): boolean {
  return box.scrollHeight < 2.5 * Number.parseFloat(getComputedStyle(box).lineHeight)
}
