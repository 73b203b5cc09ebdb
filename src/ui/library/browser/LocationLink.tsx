import { cn } from '../../foundation/controls/cn.ts'

interface LocationLinkProps {
  label: string
  onClick: () => void
  className?: string
}

/** Leads to the folder that an item lies in. */
export function LocationLink({ label, onClick, className }: LocationLinkProps) {
  return (
    <button
      type="button"
      onClick={onClick}
      className={cn('max-w-full truncate rounded-chip hover:text-text hover:underline', className)}
    >
      {label}
    </button>
  )
}
