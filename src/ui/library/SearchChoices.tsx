import { Check } from 'lucide-react'
import { type KeyboardEvent, useId, useLayoutEffect, useRef, useState } from 'react'
import { matchesSearch } from '../../shared/text/search.ts'
import { cn } from '../foundation/controls/cn.ts'
import { Input } from '../foundation/controls/Input.tsx'
import { CHECK_MARK, CHECK_SLOT, MENU_ROW } from '../foundation/controls/menuStyle.ts'
import { isComposing } from '../foundation/controls/openLayers.ts'
import { LineRun } from '../foundation/longLists/LineRun.tsx'

const ROW_HEIGHT = 28
const ROWS_SHOWN = 9
const STEPS: Partial<Record<string, number>> = {
  ArrowDown: 1,
  ArrowUp: -1,
  PageDown: ROWS_SHOWN - 1,
  PageUp: 1 - ROWS_SHOWN,
}

export interface SearchChoice {
  id: string | null
  label: string
}

interface SearchChoicesProps {
  /** What is chosen from, such as "Folders". */
  noun: string
  /** Asked once, when the list opens. */
  choices: () => readonly SearchChoice[]
  value: string | null
  onChoose: (id: string | null) => void
}

/** The open list of a `SearchSelect`: typing narrows it, the arrow keys walk through it. */
export function SearchChoices({ noun, choices, value, onChoose }: SearchChoicesProps) {
  const [offered] = useState(choices)
  const [query, setQuery] = useState('')
  const found = offered.filter(({ label }) => matchesSearch(query, label))
  /** The row that the keyboard is on. */
  const [current, setCurrent] = useState(() =>
    Math.max(
      0,
      offered.findIndex(({ id }) => id === value),
    ),
  )
  const listId = useId()

  function answerKey(event: KeyboardEvent) {
    if (isComposing(event.nativeEvent)) return
    const step = STEPS[event.key]
    const choice = found[current]
    if (step) {
      event.preventDefault()
      setCurrent(Math.max(0, Math.min(found.length - 1, current + step)))
    } else if (event.key === 'Enter') {
      event.preventDefault()
      if (choice) onChoose(choice.id)
    }
  }

  return (
    <>
      <Input
        role="combobox"
        aria-label={`Search ${noun.toLowerCase()}`}
        aria-expanded
        aria-controls={listId}
        aria-activedescendant={rowId(listId, current)}
        placeholder="Search…"
        value={query}
        onChange={(event) => {
          setQuery(event.target.value)
          setCurrent(0)
        }}
        onKeyDown={answerKey}
        className="mb-1 h-8"
      />
      {found.length === 0 && <p className="px-2 py-1 text-text-3">No matches</p>}
      <ChoiceRows
        noun={noun}
        listId={listId}
        choices={found}
        current={current}
        onPoint={setCurrent}
        value={value}
        onChoose={onChoose}
      />
    </>
  )
}

interface ChoiceRowsProps extends Pick<SearchChoicesProps, 'noun' | 'value' | 'onChoose'> {
  listId: string
  choices: readonly SearchChoice[]
  current: number
  onPoint: (index: number) => void
}

/** Only the rows in sight are drawn, and the current one always is. */
function ChoiceRows({ noun, listId, choices, current, onPoint, value, onChoose }: ChoiceRowsProps) {
  const scroller = useRef<HTMLDivElement>(null)

  useLayoutEffect(() => {
    const list = scroller.current!
    const top = current * ROW_HEIGHT
    const lowest = top + ROW_HEIGHT - list.clientHeight
    list.scrollTop = Math.max(lowest, Math.min(top, list.scrollTop))
  }, [current])

  return (
    <div ref={scroller} style={{ maxHeight: ROWS_SHOWN * ROW_HEIGHT }} className="overflow-y-auto">
      <LineRun lines={choices} lineHeight={ROW_HEIGHT} id={listId} role="listbox" aria-label={noun}>
        {({ id, label }, index) => (
          <button
            key={id}
            id={rowId(listId, index)}
            type="button"
            role="option"
            tabIndex={-1}
            aria-selected={id === value}
            data-highlighted={index === current || undefined}
            title={label}
            onPointerMove={() => index === current || onPoint(index)}
            onClick={() => onChoose(id)}
            className={cn('w-full', MENU_ROW, CHECK_SLOT, id === value && 'font-medium')}
          >
            {id === value && <Check aria-hidden className={CHECK_MARK} />}
            <span dir="auto" className="truncate">
              {label}
            </span>
          </button>
        )}
      </LineRun>
    </div>
  )
}

function rowId(listId: string, index: number): string {
  return `${listId}-${index}`
}
