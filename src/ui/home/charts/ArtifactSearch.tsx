import { type KeyboardEvent, useEffect, useId, useRef, useState } from 'react'
import { cn } from '../../foundation/controls/cn.ts'
import { MENU_ROW } from '../../foundation/controls/menuStyle.ts'
import { isComposing } from '../../foundation/controls/openLayers.ts'
import { Popover, PopoverAnchor, PopoverContent } from '../../foundation/controls/Popover.tsx'
import { SearchInput } from '../../foundation/controls/SearchInput.tsx'
import { LibraryMark } from '../../library/LibraryBadge.tsx'
import { matchArtifacts, type SearchItem } from './matchArtifacts.ts'

interface ArtifactSearchProps {
  /** All that can be found; asked for only once somebody is about to search. */
  items: () => readonly SearchItem[]
  picked: SearchItem | null
  /** Gets null when the search is over. */
  onPick: (key: string | null) => void
}

/** Narrows a chart or graph down to one item and what belongs to it. */
export function ArtifactSearch({ items, picked, onPick }: ArtifactSearchProps) {
  const [typed, setTyped] = useState('')
  const [isFocused, setIsFocused] = useState(false)
  const [active, setActive] = useState(0)
  const listId = useId()
  const field = useRef<HTMLInputElement>(null)

  // The next search takes the place of the name.
  const selectPicked = () => {
    if (picked && field.current === document.activeElement) field.current?.select()
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each
  useEffect(selectPicked, [picked?.key])

  const isOpen = isFocused && !picked && typed.trim() !== ''
  const matches = isOpen ? matchArtifacts(items(), typed) : []
  const activeIndex = active < matches.length ? active : 0

  function type(text: string) {
    if (picked || text === '') onPick(null)
    setTyped(text)
    setActive(0)
  }
  function pick(item: SearchItem) {
    setTyped(item.name)
    onPick(item.key)
  }
  function answerKey(event: KeyboardEvent) {
    if (!isOpen || isComposing(event.nativeEvent)) return
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (step) setActive(Math.min(Math.max(activeIndex + step, 0), matches.length - 1))
    else if (event.key === 'Enter' && matches[activeIndex]) pick(matches[activeIndex])
    else return
    event.preventDefault()
  }

  return (
    // Escape closes the list, and with it the search.
    <Popover open={isOpen} onOpenChange={() => type('')}>
      <PopoverAnchor asChild>
        <div className="w-full min-w-0 max-w-55">
          <SearchInput
            ref={field}
            role="combobox"
            aria-label="Search by name"
            aria-autocomplete="list"
            aria-expanded={isOpen}
            aria-controls={listId}
            aria-activedescendant={matches.length > 0 ? `${listId}-${activeIndex}` : undefined}
            autoComplete="off"
            spellCheck={false}
            value={picked?.name ?? typed}
            onChange={type}
            onFocus={() => {
              items() // so that the first letter finds them ready
              setIsFocused(true)
              selectPicked()
            }}
            onBlur={() => setIsFocused(false)}
            onKeyDown={answerKey}
            className="h-7"
          />
        </div>
      </PopoverAnchor>
      <PopoverContent
        role="presentation"
        align="start"
        // The focus stays in the field all the while.
        onOpenAutoFocus={(event) => event.preventDefault()}
        onCloseAutoFocus={(event) => event.preventDefault()}
        onMouseDown={(event) => event.preventDefault()}
        onInteractOutside={(event) => event.preventDefault()}
        className="w-72 p-[3px]"
      >
        <div id={listId} role="listbox" aria-label="Matching names">
          {matches.map((item, index) => (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the field has the keys
            <div
              key={item.key}
              id={`${listId}-${index}`}
              role="option"
              tabIndex={-1}
              aria-selected={index === activeIndex}
              onPointerMove={() => setActive(index)}
              onClick={() => pick(item)}
              className={cn(MENU_ROW, 'aria-selected:bg-press')}
            >
              <span dir="auto" title={item.name} className="min-w-0 flex-1 truncate">
                {item.name}
              </span>
              {item.libraryId && <LibraryMark libraryId={item.libraryId} />}
              <span className="shrink-0 text-caption text-text-3">{item.typeLabel}</span>
            </div>
          ))}
        </div>
        {matches.length === 0 && <p className="px-2 py-1.5 text-text-3">No matches</p>}
      </PopoverContent>
    </Popover>
  )
}
