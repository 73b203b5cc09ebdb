import { ChevronDown, ChevronRight } from 'lucide-react'
import { type ReactNode, useState } from 'react'

/** Where the fields of an item stand while it is edited. */
export function CollapsibleProperties({ children }: { children: ReactNode }) {
  const [open, setOpen] = useState(true)
  const Chevron = open ? ChevronDown : ChevronRight
  return (
    // In a detail pane, the text is written above them.
    <section className="flex max-h-1/2 shrink-0 flex-col border-t low-pane:max-h-none high-pane:max-h-1/3">
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="flex h-9 w-full shrink-0 items-center justify-between px-4 text-text-2 -outline-offset-2 hover:text-text"
      >
        Properties
        <Chevron aria-hidden className="text-text-3" />
      </button>
      {open && <div className="flex flex-col gap-3 scrolls-4 pb-4">{children}</div>}
    </section>
  )
}
