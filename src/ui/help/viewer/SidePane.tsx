import { useLayoutEffect, useRef, useState } from 'react'
import type { HelpSearchResult } from '../../../shared/help/search.ts'
import { helpSnippet } from '../../../shared/help/snippet.ts'
import { cn } from '../../foundation/controls/cn.ts'
import { isComposing } from '../../foundation/controls/openLayers.ts'
import { SearchInput } from '../../foundation/controls/SearchInput.tsx'
import {
  Select,
  SelectContent,
  SelectGroup,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '../../foundation/controls/Select.tsx'
import { FOCUS_SEARCH_INPUT_ID } from '../../foundation/state/screens.ts'
import { useViewing } from './helpContent.ts'

const RESULTS = 12
/** Of the guides' home in the menu; no guide is called so. */
const HOME = '/'

/** The search, and below it what it finds or all that there is. */
export function SidePane({ slug }: { slug: string | null }) {
  const { help, go } = useViewing()
  const [query, setQuery] = useState('')
  const results = query.trim() ? help.search(query, RESULTS) : null

  function choose({ slug, anchor }: HelpSearchResult) {
    setQuery('')
    go({ slug, ...(anchor && { anchor }) })
  }
  return (
    <aside
      aria-label="Help contents"
      className="flex shrink-0 flex-col border-b @min-[640px]:w-66 @min-[640px]:border-r @min-[640px]:border-b-0"
    >
      <div className="flex gap-2 p-3">
        <SearchInput
          id={FOCUS_SEARCH_INPUT_ID}
          aria-label="Search the guides"
          placeholder="Search the guides"
          value={query}
          onChange={setQuery}
          onKeyDown={(event) => {
            if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return
            if (results?.[0]) choose(results[0])
          }}
          containerClassName="flex-1"
          className="h-8"
        />
        <GuideMenu slug={slug} />
      </div>
      {results ? (
        <Results results={results} query={query} onChoose={choose} />
      ) : (
        <Contents slug={slug} />
      )}
    </aside>
  )
}

const ENTRY = 'block w-full cursor-pointer rounded-row px-2 py-1 text-left hover:bg-hover'

interface ResultsProps {
  results: readonly HelpSearchResult[]
  query: string
  onChoose: (result: HelpSearchResult) => void
}

function Results({ results, query, onChoose }: ResultsProps) {
  if (results.length === 0) {
    return (
      <p role="status" className="px-5 pb-3 text-text-3">
        No guide sections match.
      </p>
    )
  }
  return (
    <ul aria-label="Search results" className="min-h-0 scrolls-3 pb-3 @max-[640px]:max-h-72">
      {results.map((result, index) => (
        <li key={`${result.slug}#${result.anchor}`}>
          <button
            type="button"
            onClick={() => onChoose(result)}
            // Enter in the search opens the first.
            className={cn(ENTRY, 'py-1.5', index === 0 && 'bg-press')}
          >
            <span className="block font-medium">{result.heading}</span>
            {result.guideTitle !== result.heading && (
              <span className="block text-caption text-text-2">{result.guideTitle}</span>
            )}
            <span className="block text-caption text-text-3">
              {helpSnippet(result.text, query)}
            </span>
          </button>
        </li>
      ))}
    </ul>
  )
}

/** The whole list, where there is room for it. */
function Contents({ slug }: { slug: string | null }) {
  const { help, go } = useViewing()
  const list = useRef<HTMLElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another guide is the current one
  useLayoutEffect(() => {
    list.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' })
  }, [slug])

  const entry = (to: string | null, title: string, isSection = false) => (
    <button
      type="button"
      aria-current={to === slug ? 'page' : undefined}
      onClick={() => go({ slug: to })}
      className={cn(
        ENTRY,
        isSection ? 'font-medium' : 'text-text-2',
        to === slug && 'bg-press text-text',
      )}
    >
      {title}
    </button>
  )
  return (
    <nav
      ref={list}
      aria-label="Guides"
      className="hidden min-h-0 flex-1 scrolls-3 pb-4 @min-[640px]:block"
    >
      {entry(null, help.home.title, true)}
      {help.sections.map(({ id, title, overview, guides }) => (
        <div key={id} className="mt-3">
          {overview && help.guide(overview) ? (
            entry(overview, title, true)
          ) : (
            <p className="px-2 py-1 font-medium">{title}</p>
          )}
          {guides.map((each) => (
            <div key={each}>{entry(each, help.guide(each)?.title ?? each)}</div>
          ))}
        </div>
      ))}
    </nav>
  )
}

/** The same in a narrow viewer. */
function GuideMenu({ slug }: { slug: string | null }) {
  const { help, go } = useViewing()
  return (
    <Select
      value={slug ?? HOME}
      onValueChange={(next) => go({ slug: next === HOME ? null : next })}
    >
      <SelectTrigger aria-label="Guide" className="h-8 w-44 @min-[640px]:hidden">
        <SelectValue />
      </SelectTrigger>
      <SelectContent>
        <SelectItem value={HOME}>{help.home.title}</SelectItem>
        {help.sections.map(({ id, title, overview, guides }) => (
          <SelectGroup key={id} label={title}>
            {[...(overview ? [overview] : []), ...guides].map((each) => (
              <SelectItem key={each} value={each}>
                {help.guide(each)?.title ?? each}
              </SelectItem>
            ))}
          </SelectGroup>
        ))}
      </SelectContent>
    </Select>
  )
}
