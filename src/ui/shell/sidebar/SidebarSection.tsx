import { ChevronRight } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn } from '../../foundation/controls/cn.ts'
import { useStoredFlag } from '../../foundation/useStoredChoice.ts'

interface SidebarSectionProps {
  title: string
  storageKey: string
  children: ReactNode
}

/** A part of the sidebar that can be folded up; this computer remembers whether it is. */
export function SidebarSection({ title, storageKey, children }: SidebarSectionProps) {
  const [isOpen, setIsOpen] = useStoredFlag(storageKey, true)
  return (
    <section aria-label={title} className="border-t p-2">
      <button
        type="button"
        aria-expanded={isOpen}
        aria-label={`${isOpen ? 'Collapse' : 'Expand'} ${title.toLowerCase()}`}
        onClick={() => setIsOpen(!isOpen)}
        className="flex h-6.5 w-full items-center gap-1.5 rounded-row px-2 text-text-3 hover:text-text"
      >
        <ChevronRight aria-hidden className={cn('size-3.5', isOpen && 'rotate-90')} />
        {title}
      </button>
      {isOpen && children}
    </section>
  )
}
