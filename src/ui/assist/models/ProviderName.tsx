import { Lock } from 'lucide-react'
import { Hint } from '../../foundation/controls/Tooltip.tsx'

/** A provider's name; the one on this computer has a lock. */
export function ProviderName({ label, local = false }: { label: string; local?: boolean }) {
  if (!local) return label
  return (
    <Hint text="Runs on this computer. Nothing is sent anywhere.">
      <span className="inline-flex items-center gap-1 whitespace-nowrap">
        <Lock aria-hidden className="size-3" />
        {label}
      </span>
    </Hint>
  )
}
