import { memo, useEffect, useRef } from 'react'
import { cn } from '../foundation/controls/cn.ts'
import { MENU, MENU_ROW } from '../foundation/controls/menuStyle.ts'
import { Popover, PopoverAnchor, PopoverContent } from '../foundation/controls/Popover.tsx'
import type { KnownVariables } from './variableColors.ts'
import type { VariableSuggestionState } from './variableSuggestion.ts'

interface VariableSuggestionsProps {
  suggestion: VariableSuggestionState | null
  known: KnownVariables | null
}

/** The list at the caret. The focus always stays in the editor. */
export const VariableSuggestions = memo(({ suggestion, known }: VariableSuggestionsProps) => {
  const anchor = useRef({ getBoundingClientRect: () => new DOMRect() })
  const items = suggestion?.items ?? []
  if (suggestion) anchor.current = { getBoundingClientRect: suggestion.clientRect }
  return (
    <Popover offers open={items.length > 0} onOpenChange={(open) => !open && suggestion?.dismiss()}>
      <PopoverAnchor virtualRef={anchor} />
      <PopoverContent
        align="start"
        sideOffset={4}
        onOpenAutoFocus={(event) => event.preventDefault()}
        onCloseAutoFocus={(event) => event.preventDefault()}
        className={cn(MENU, 'w-auto min-w-56 p-[3px]')}
      >
        {items.map((name, index) => (
          <Suggestion
            key={name}
            name={name}
            isSelected={index === suggestion?.selectedIndex}
            asks={known?.get(name.toLowerCase()) ?? false}
            onPick={() => suggestion?.command(name)}
          />
        ))}
      </PopoverContent>
    </Popover>
  )
})

interface SuggestionProps {
  name: string
  isSelected: boolean
  asks: boolean
  onPick: () => void
}

function Suggestion({ name, isSelected, asks, onPick }: SuggestionProps) {
  const button = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    if (isSelected) button.current?.scrollIntoView({ block: 'nearest' })
  }, [isSelected])
  return (
    <button
      ref={button}
      type="button"
      tabIndex={-1}
      data-highlighted={isSelected || undefined}
      className={cn(MENU_ROW, 'w-full justify-between gap-4 text-left hover:bg-hover')}
      onMouseDown={(event) => {
        event.preventDefault()
        onPick()
      }}
    >
      <span className={cn('font-mono text-small', isSelected && 'text-accent')}>
        {`{{${name}}}`}
      </span>
      {asks && <span className="text-caption text-text-3">Asks each time</span>}
    </button>
  )
}
