import { ChevronLeft, ChevronRight } from 'lucide-react'
import { useId } from 'react'
import { IconButton } from '../controls/IconButton.tsx'
import { OptionSelect } from '../controls/OptionSelect.tsx'
import { PAGE_SIZE_OPTIONS, pageCount } from './usePaging.ts'

interface PaginationProps {
  /** Counted from 1. */
  page: number
  pageSize: number
  totalItems: number
  onPageChange: (page: number) => void
  onPageSizeChange: (pageSize: number) => void
}

/** The line under a list that is shown a page at a time; nothing for an empty one. */
export function Pagination({
  page,
  pageSize,
  totalItems,
  onPageChange,
  onPageSizeChange,
}: PaginationProps) {
  const labelId = useId()
  if (totalItems === 0) return null
  const lastPage = pageCount(totalItems, pageSize)
  const start = (page - 1) * pageSize + 1
  const end = Math.min(totalItems, page * pageSize)
  // Numbers are never cut: where they need the room, the words go.
  const words = totalItems < 1000 ? '@max-[400px]:sr-only' : '@max-[480px]:sr-only'

  return (
    <div className="@container shrink-0 border-t">
      <div className="flex h-10 items-center gap-2 px-5 text-caption whitespace-nowrap text-text-2 tabular-nums @max-[400px]:gap-1 @max-[400px]:px-3">
        <span className="mr-auto">{`${start}–${end} of ${totalItems}`}</span>
        <span id={labelId} className={words}>
          Show
        </span>
        <OptionSelect
          aria-labelledby={labelId}
          className="h-7 w-auto @max-[250px]:hidden"
          value={pageSize}
          options={PAGE_SIZE_OPTIONS.map((size) => ({ value: size, label: String(size) }))}
          onChange={onPageSizeChange}
        />
        <IconButton
          label="Previous page"
          size="icon-row"
          className="ml-2"
          disabled={page <= 1}
          onClick={() => onPageChange(page - 1)}
        >
          <ChevronLeft aria-hidden />
        </IconButton>
        <span className={words}>{`Page ${page} of ${lastPage}`}</span>
        <IconButton
          label="Next page"
          size="icon-row"
          disabled={page >= lastPage}
          onClick={() => onPageChange(page + 1)}
        >
          <ChevronRight aria-hidden />
        </IconButton>
      </div>
    </div>
  )
}
