import { type KeyboardEvent, useEffect, useId, useMemo, useRef, useState } from 'react'
import { isComposing } from '../../foundation/controls/openLayers.ts'
import { Popover, PopoverAnchor, PopoverContent } from '../../foundation/controls/Popover.tsx'
import { SearchInput } from '../../foundation/controls/SearchInput.tsx'
import { FOCUS_SEARCH_INPUT_ID } from '../../foundation/state/screens.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import type { SearchTarget } from '../../foundation/state/useNavigation.tsx'
import { useSettings } from '../../foundation/state/useSettings.tsx'
import { prepareLocalSearch } from './localHits.ts'
import { hitId, SearchResults } from './SearchResults.tsx'
import { buildSearchGroups, flattenGroups } from './searchGroups.ts'
import { hitTarget, type SearchHit } from './searchHits.ts'
import { useLibrarySearch } from './useLibrarySearch.ts'

/** Looks through the whole library at once: the lists at each key press, the back end after a pause. */
export function GlobalSearch({ onOpenTarget }: { onOpenTarget: (target: SearchTarget) => void }) {
  const { blocks, archivedBlocks, prompts, variables, folders, loading } = useAppData()
  const { features } = useSettings().settings
  const [text, setText] = useState('')
  const [wantsOpen, setWantsOpen] = useState(false)
  const [activeKey, setActiveKey] = useState<string | null>(null)
  const box = useRef<HTMLDivElement>(null)
  const listId = useId()

  const query = text.trim()
  const isShown = wantsOpen && query !== ''
  const answer = useLibrarySearch(query, wantsOpen && !loading)
  const lists = useMemo(
    () => ({ blocks, archivedBlocks, prompts, variables, folders, features }),
    [blocks, archivedBlocks, prompts, variables, folders, features],
  )
  useEffect(() => prepareLocalSearch(lists), [lists])
  // Once it is closed, a changed list is no reason to search again.
  const [searched, setSearched] = useState(lists)
  if (isShown && searched !== lists) setSearched(lists)
  const results = answer?.results
  const groups = useMemo(
    () => (query === '' ? [] : buildSearchGroups(query, results ?? [], searched)),
    [query, results, searched],
  )
  const hits = flattenGroups(groups)
  // Without a choice, or when that is gone, the first hit is the active one.
  const activeIndex = Math.max(
    0,
    hits.findIndex(({ key }) => key === activeKey),
  )
  const activeHit = hits[activeIndex]

  function open(hit: SearchHit) {
    setWantsOpen(false)
    onOpenTarget(hitTarget(hit))
  }

  function type(next: string) {
    setText(next)
    setWantsOpen(true)
    setActiveKey(null)
  }

  function moveBy(step: 1 | -1) {
    const next = hits[activeIndex + step]
    if (next) setActiveKey(next.key)
  }

  function answerKey(event: KeyboardEvent) {
    if (isComposing(event.nativeEvent)) return
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      event.preventDefault()
      if (isShown) moveBy(event.key === 'ArrowDown' ? 1 : -1)
      else if (event.key === 'ArrowDown') setWantsOpen(true)
    } else if (event.key === 'Enter' && isShown && activeHit) {
      event.preventDefault()
      open(activeHit)
    }
  }

  return (
    <Popover open={isShown} onOpenChange={setWantsOpen}>
      <PopoverAnchor asChild>
        <div ref={box} className="w-full max-w-120 min-w-0">
          <SearchInput
            id={FOCUS_SEARCH_INPUT_ID}
            role="combobox"
            aria-label="Search"
            aria-autocomplete="list"
            aria-expanded={isShown}
            aria-controls={listId}
            aria-activedescendant={isShown && activeHit ? hitId(listId, activeIndex) : undefined}
            placeholder="Search…"
            autoComplete="off"
            spellCheck={false}
            value={text}
            onChange={type}
            onFocus={() => setWantsOpen(true)}
            onClick={() => setWantsOpen(true)}
            onKeyDown={answerKey}
            className="h-8"
          />
        </div>
      </PopoverAnchor>
      <PopoverContent
        role="presentation"
        align="start"
        // The focus stays in the box all the while.
        onOpenAutoFocus={(event) => event.preventDefault()}
        onCloseAutoFocus={(event) => event.preventDefault()}
        onMouseDown={(event) => event.preventDefault()}
        onInteractOutside={(event) => {
          if (box.current?.contains(event.target as Node)) event.preventDefault()
        }}
        className="w-(--radix-popover-trigger-width) overflow-hidden p-0"
      >
        <SearchResults
          listId={listId}
          query={query}
          groups={groups}
          answer={answer}
          activeIndex={activeIndex}
          onPoint={({ key }) => setActiveKey(key)}
          onOpen={open}
        />
      </PopoverContent>
    </Popover>
  )
}
