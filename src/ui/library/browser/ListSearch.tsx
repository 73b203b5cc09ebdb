import { type KeyboardEvent, startTransition, useOptimistic } from 'react'
import { flushSync } from 'react-dom'
import { SearchInput } from '../../foundation/controls/SearchInput.tsx'
import { FOCUS_SEARCH_INPUT_ID } from '../../foundation/state/screens.ts'
import { FoundCount } from '../../foundation/table/FoundCount.tsx'
import { goToFirstRow } from '../../foundation/table/RovingRows.tsx'

interface ListSearchProps {
  query: string
  setQuery: (query: string) => void
  /** How many rows it leaves; null: it isn't known yet. */
  found: number | null
  placeholder?: string
  className?: string
}

/** Shows what is typed at once, while the list follows as fast as it can. */
export function ListSearch({
  query,
  setQuery,
  found,
  placeholder = 'Search…',
  className,
}: ListSearchProps) {
  const [text, showText] = useOptimistic(query)

  function search(next: string) {
    startTransition(() => {
      showText(next)
      setQuery(next)
    })
  }
  function goToFirstFound(event: KeyboardEvent<HTMLInputElement>) {
    // Else it might be one of those that the list is just about to leave out.
    if (event.key === 'ArrowDown') flushSync(() => setQuery(text))
    goToFirstRow(event)
  }
  return (
    <>
      <SearchInput
        id={FOCUS_SEARCH_INPUT_ID}
        placeholder={placeholder}
        aria-label="Search"
        value={text}
        onChange={search}
        onKeyDown={goToFirstFound}
        containerClassName={className}
        className="h-8"
      />
      <FoundCount query={found === null ? '' : query} count={found ?? 0} />
    </>
  )
}
