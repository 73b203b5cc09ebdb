import { ArrowDown, ArrowUp, X } from 'lucide-react'
import type { KeyboardEvent } from 'react'
import {
  MAX_VARIABLE_CHOICE_LABEL_LENGTH,
  MAX_VARIABLE_CHOICE_LENGTH,
} from '../../shared/text/choices.ts'
import { IconButton } from '../foundation/controls/IconButton.tsx'
import { isForOthers } from '../foundation/controls/shortcutPress.ts'
import type { ChoiceRow } from './choiceRows.ts'

export type RowPart = 'label' | 'value' | 'up' | 'down' | 'remove'

/** Rows keep their keys, so no two parts ever share an id. */
export function partId({ key }: ChoiceRow, part: RowPart): string {
  return `${part}:${key}`
}

export const MOVES = {
  [-1]: { part: 'up', icon: ArrowUp },
  1: { part: 'down', icon: ArrowDown },
} as const

interface ChoiceFieldsProps {
  row: ChoiceRow
  /** Counted from 1. */
  position: number
  isLast: boolean
  onChange: (change: Partial<ChoiceRow>) => void
  onMove: (step: -1 | 1) => void
  onRemove: () => void
  /** From the value: on to the next row. */
  onEnter: () => void
}

/** One row where there is room for it; else the label stands over its value in one box. */
export function ChoiceFields({
  row,
  position,
  isLast,
  onChange,
  onMove,
  onRemove,
  onEnter,
}: ChoiceFieldsProps) {
  const onEnterKey = (act: () => void) => (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || isForOthers(event)) return
    event.preventDefault()
    act()
  }
  return (
    <li className="group/choice relative flex items-center gap-1.5">
      <span className="w-5 shrink-0 self-start pt-2 text-right text-caption text-text-3 tabular-nums">
        {position}
      </span>
      <div className="flex min-w-0 flex-1 flex-col @min-[428px]:flex-row @min-[428px]:gap-2 @max-[428px]:field">
        <input
          dir="auto"
          id={partId(row, 'label')}
          aria-label={`Label for value ${position}`}
          placeholder="Label"
          maxLength={MAX_VARIABLE_CHOICE_LABEL_LENGTH}
          value={row.label}
          onChange={(event) => onChange({ label: event.target.value })}
          onKeyDown={onEnterKey(() => document.getElementById(partId(row, 'value'))?.focus())}
          className={`${BOX} rounded-b-none border-b border-line font-medium @max-[428px]:pr-20 @min-[428px]:w-(--label-column) @min-[428px]:shrink-0 @min-[428px]:font-normal`}
        />
        <input
          dir="auto"
          id={partId(row, 'value')}
          aria-label={`List value ${position}`}
          placeholder="Value"
          maxLength={MAX_VARIABLE_CHOICE_LENGTH}
          value={row.text}
          onChange={(event) => onChange({ text: event.target.value })}
          onKeyDown={onEnterKey(onEnter)}
          className={`${BOX} @min-[428px]:flex-1`}
        />
      </div>
      <span className="flex shrink-0 opacity-0 group-focus-within/choice:opacity-100 group-hover/choice:opacity-100 pointer-coarse:opacity-100 @max-[428px]:absolute @max-[428px]:top-1 @max-[428px]:right-1">
        {([-1, 1] as const).map((step) => {
          const { part, icon: Icon } = MOVES[step]
          return (
            <IconButton
              key={part}
              id={partId(row, part)}
              label={`Move value ${position} ${part}`}
              hint={`Move ${part}`}
              size="icon-row"
              disabled={step < 0 ? position === 1 : isLast}
              onClick={() => onMove(step)}
              className="size-6"
            >
              <Icon aria-hidden className="size-3.5" />
            </IconButton>
          )
        })}
        <IconButton
          id={partId(row, 'remove')}
          label={`Remove value ${position}`}
          hint="Remove"
          size="icon-row"
          onClick={onRemove}
          className="size-6"
        >
          <X aria-hidden className="size-3.5" />
        </IconButton>
      </span>
    </li>
  )
}

const BOX =
  'h-8 w-full min-w-0 px-2.25 text-ellipsis outline-none @min-[428px]:field @min-[428px]:placeholder:text-transparent'
