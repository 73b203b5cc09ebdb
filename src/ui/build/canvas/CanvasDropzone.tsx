import { Layers } from 'lucide-react'
import type { ReactNode, Ref } from 'react'
import { RovingRows } from '../../foundation/table/RovingRows.tsx'

interface CanvasDropzoneProps {
  ref: Ref<HTMLDivElement>
  isEmpty: boolean
  emptyMessage: string
  emptyAction?: ReactNode
  /** The cards, in order. */
  children: ReactNode
}

/** Where cards lie and are dropped. What shows during a drag is marked by `markLanding`. */
export function CanvasDropzone({
  ref,
  isEmpty,
  emptyMessage,
  emptyAction,
  children,
}: CanvasDropzoneProps) {
  return (
    <div
      ref={ref}
      className="group/drop flex flex-1 flex-col rounded-card border border-line-2 border-dashed p-2 data-drop-over:border-accent"
    >
      <RovingRows className="flex flex-1 flex-col gap-2">
        {isEmpty ? (
          <div className="flex min-h-50 flex-1 flex-col items-center justify-center gap-3 text-center text-text-3">
            <Layers aria-hidden className="size-7" />
            {emptyMessage}
            {emptyAction}
          </div>
        ) : (
          <>
            <ol className="relative flex flex-col gap-2">
              {children}
              <li
                aria-hidden
                className="pointer-events-none absolute inset-x-0 top-(--drop-line) hidden h-[3px] -translate-y-1/2 rounded-full bg-accent group-data-drop-line/drop:block"
              />
            </ol>
            <p className="hidden h-9 shrink-0 items-center justify-center rounded-card border border-line-2 border-dashed text-small text-text-3 group-data-drop-last/drop:border-accent group-data-drop-last/drop:bg-tint group-data-offers-end/drop:flex">
              Drop here to add at the end
            </p>
          </>
        )}
      </RovingRows>
    </div>
  )
}
