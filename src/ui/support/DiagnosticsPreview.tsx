import { useEffect, useState } from 'react'
import type { DiagnosticsFiles } from '../../bridge/types.ts'
import { FieldError } from '../foundation/controls/FieldError.tsx'
import { type Diagnostics, errorText } from './useSupportMail.ts'

/** What the diagnostics file would hold at this moment. */
export function DiagnosticsPreview({ api }: { api: Diagnostics }) {
  const [preview, setPreview] = useState<DiagnosticsFiles | null>(null)
  const [problem, setProblem] = useState('')

  useEffect(() => {
    api.preview().then(setPreview, (error) => {
      setProblem(`Couldn’t put the file together. ${errorText(error)}`)
    })
  }, [api])

  if (problem) return <FieldError>{problem}</FieldError>
  if (!preview) return <p className="text-text-3">Putting the file together…</p>
  return preview.files.map(({ name, text }) => (
    <section key={name} aria-label={name}>
      <h3 className="mb-1 text-caption font-strong">{name}</h3>
      <pre className="max-h-60 overflow-y-auto rounded-field border bg-chrome p-2.5 font-mono wrap-anywhere whitespace-pre-wrap select-text">
        {text}
      </pre>
    </section>
  ))
}
