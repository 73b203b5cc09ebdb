import type { ReactNode } from 'react'
import { InfoTip } from '../controls/InfoTip.tsx'

interface SettingsCardProps {
  /** The caption over it. */
  label?: string
  /** Explains the caption. */
  help?: string
  children: ReactNode
}

/** Rows that belong together. */
export function SettingsCard({ label, help, children }: SettingsCardProps) {
  return (
    <section aria-label={label}>
      {label && (
        <div className="mb-2 flex h-4 items-center gap-1 text-caps font-semibold tracking-wide text-text-3 uppercase">
          <h3>{label}</h3>
          {help && <InfoTip topic={label}>{help}</InfoTip>}
        </div>
      )}
      <SettingsBox>{children}</SettingsBox>
    </section>
  )
}

export function SettingsBox({ children }: { children: ReactNode }) {
  return (
    <div className="divide-y rounded-card border bg-card *:first:rounded-t-card *:last:rounded-b-card">
      {children}
    </div>
  )
}
