/*
 * Renders a search box with a popover of grouped hits, and keeps the focus in the box while the
 * arrows move through them. The trimmed text is the query, useSearchGroups turns it into groups,
 * and these are flattened so that one index runs across them all. Keyboard and pointer share
 * activeKey, and opening a hit closes the popover and hands its target to onOpenTarget.
 */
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
import { flattenGroups } from './searchGroups.ts'
import { hitTarget, type SearchHit } from './searchHits.ts'
import { useSearchGroups } from './useSearchGroups.ts'

/** Looks through the whole library at once: the lists at each key press, the back end after a pause. */
export function GlobalSearch({ onOpenTarget }: { onOpenTarget: (target: SearchTarget) => void }) {
  const { blocks, archivedBlocks, prompts, variables, folders, loading } = useAppData()
  const { features } = useSettings().settings
  const [text, setText] = useState('')
  const [wantsOpen, setWantsOpen] = useState(false)
  // A key and not an index, so the choice stays on the same hit when later results shift its
  // place.
  const [activeKey, setActiveKey] = useState<string | null>(null)
  const box = useRef<HTMLDivElement>(null)
  const listId = useId()

  const query = text.trim()
  const isShown = wantsOpen && query !== ''
  // The object stays the same until one of its parts changes; a new one at each render would run
  // the effect below each time.
  const lists = useMemo(
    () => ({ blocks, archivedBlocks, prompts, variables, folders, features }),
    [blocks, archivedBlocks, prompts, variables, folders, features],
  )
  // What prepareLocalSearch returns goes to React as the effect's cleanup; with braces around the
  // call it would be lost.
  useEffect(() => prepareLocalSearch(lists), [lists])
  const { groups, answer, finishNow } = useSearchGroups(query, lists, isShown, loading)
  const hits = flattenGroups(groups)
  const activeIndex = indexIn(hits, activeKey)
  const activeHit = hits[activeIndex]

  function open(hit: SearchHit) {
    setWantsOpen(false)
    onOpenTarget(hitTarget(hit))
  }

  function type(next: string) {
    setText(next)
    setWantsOpen(true)
    // New text drops the earlier choice, so the first hit is active again.
    setActiveKey(null)
  }

  /** The hit that stands so many places after the active one, for what is typed by now. */
  function hitAfter(step: number): SearchHit | undefined {
    // The groups from the last render may lag behind the text, so Enter right after a key press
    // takes its hit from what finishNow returns. Before the first hit and past the last the lookup
    // gives undefined, as with 0 - 1.
    const current = flattenGroups(finishNow())
    return current[indexIn(current, activeKey) + step]
  }

  function answerKey(event: KeyboardEvent) {
    // While an input method composes a character, Enter and the arrows belong to it.
    if (isComposing(event.nativeEvent)) return
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      // Otherwise the arrows would also move the caret to the start or end of the text.
      event.preventDefault()
      const next = isShown && hitAfter(event.key === 'ArrowDown' ? 1 : -1)
      if (next) setActiveKey(next.key)
      else if (event.key === 'ArrowDown') setWantsOpen(true)
    } else if (event.key === 'Enter' && isShown) {
      const hit = hitAfter(0)
      if (!hit) return
      event.preventDefault()
      open(hit)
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
          // The box lies outside the popover's content, so a click in it would otherwise close the
          // popover.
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

/** Without a choice, or when that is gone, the first hit is the active one. */
function indexIn(hits: readonly SearchHit[], activeKey: string | null): number {
  // findIndex gives -1 for null or for a key that is gone, and this makes it 0. In an empty list 0
  // points at nothing, so callers must expect undefined from the lookup.
  return Math.max(
    0,
    hits.findIndex(({ key }) => key === activeKey),
  )
}
