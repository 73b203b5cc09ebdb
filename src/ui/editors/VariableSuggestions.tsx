import type { Editor } from '@tiptap/core'
import { memo, useEffect, useId, useRef } from 'react'
import { cn } from '../foundation/controls/cn.ts'
import { MENU, MENU_ROW } from '../foundation/controls/menuStyle.ts'
import { Popover, PopoverAnchor, PopoverContent } from '../foundation/controls/Popover.tsx'
import type { KnownVariables } from './variableColors.ts'
import type { VariableSuggestionState } from './variableSuggestion.ts'

interface VariableSuggestionsProps {
  editor: Editor
  suggestion: VariableSuggestionState | null
  known: KnownVariables | null
}

/** The list at the caret. The focus always stays in the editor. */
export const VariableSuggestions = memo((props: VariableSuggestionsProps) => {
  const { editor, suggestion, known } = props
  const listId = useId()
  const anchor = useRef({ getBoundingClientRect: () => new DOMRect() })
  const items = suggestion?.items ?? []
  if (suggestion) anchor.current = { getBoundingClientRect: suggestion.clientRect }

  // So a screen reader says which one Enter would take.
  const currentId = items.length > 0 ? `${listId}-${suggestion!.selectedIndex}` : null
  useEffect(() => {
    if (currentId === null) return
    const { dom } = editor.view
    dom.setAttribute('aria-controls', listId)
    dom.setAttribute('aria-activedescendant', currentId)
    return () => {
      dom.removeAttribute('aria-controls')
      dom.removeAttribute('aria-activedescendant')
    }
  }, [editor, listId, currentId])
  return (
    <Popover offers open={items.length > 0} onOpenChange={(open) => !open && suggestion?.dismiss()}>
      <PopoverAnchor virtualRef={anchor} />
      <PopoverContent
        id={listId}
        aria-label="Variables"
        align="start"
        sideOffset={4}
        onOpenAutoFocus={(event) => event.preventDefault()}
        onCloseAutoFocus={(event) => event.preventDefault()}
        className={cn(MENU, 'w-auto min-w-56 p-[3px]')}
      >
        {items.map((name, index) => (
          <Suggestion
            key={name}
            id={`${listId}-${index}`}
            name={name}
            isSelected={index === suggestion?.selectedIndex}
            asks={known?.(name) ?? false}
            onPick={() => suggestion?.command(name)}
          />
        ))}
      </PopoverContent>
    </Popover>
  )
})

interface SuggestionProps {
  id: string
  name: string
  isSelected: boolean
  asks: boolean
  onPick: () => void
}

function Suggestion({ id, name, isSelected, asks, onPick }: SuggestionProps) {
  const button = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    if (isSelected) button.current?.scrollIntoView({ block: 'nearest' })
  }, [isSelected])
  return (
    <button
      ref={button}
      id={id}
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
