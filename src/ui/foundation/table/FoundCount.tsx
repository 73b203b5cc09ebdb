import { counted } from '../../../shared/text/counted.ts'

interface FoundCountProps {
  query: string
  count: number
}

/** Tells a screen reader what a search has left of a list; everybody else sees it. */
export function FoundCount({ query, count }: FoundCountProps) {
  const found = count === 0 ? `Nothing matches “${query}”.` : counted(count, 'result')
  return (
    <p role="status" className="sr-only select-none">
      {query.trim() === '' ? '' : found}
    </p>
  )
}
