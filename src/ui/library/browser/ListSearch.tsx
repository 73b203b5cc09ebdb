import { startTransition, useOptimistic } from 'react'
import { SearchInput } from '../../foundation/controls/SearchInput.tsx'
import { FOCUS_SEARCH_INPUT_ID } from '../../foundation/state/screens.ts'
import { FoundCount } from '../../foundation/table/FoundCount.tsx'
import { goToFirstRow } from '../../foundation/table/RovingRows.tsx'

interface ListSearchProps {
  query: string
  setQuery: (query: string) => void
  /** How many rows it leaves. */
  found: number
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
  return (
    <>
      <SearchInput
        id={FOCUS_SEARCH_INPUT_ID}
        placeholder={placeholder}
        aria-label="Search"
        value={text}
        onChange={search}
        onKeyDown={goToFirstRow}
        containerClassName={className}
        className="h-8"
      />
      <FoundCount query={query} count={found} />
    </>
  )
}
