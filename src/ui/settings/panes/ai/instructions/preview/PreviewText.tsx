import type { ReactNode } from 'react'

/** A text exactly as it is sent. */
export function PreviewText({ label, text }: { label: string; text: string }) {
  return (
    <section aria-label={label}>
      <h4 className="mb-1.5 text-caption font-strong">{label}</h4>
      <pre className="max-h-80 overflow-y-auto rounded-card border bg-chrome px-3 py-2.5 font-mono text-small wrap-anywhere whitespace-pre-wrap select-text">
        {text}
      </pre>
    </section>
  )
}

/** Why there would be no request. */
export function Refusal({ children }: { children: ReactNode }) {
  return (
    <p role="status" className="text-danger">
      {children}
    </p>
  )
}
