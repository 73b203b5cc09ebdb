import { Check, ClipboardCheck, Copy, Square } from 'lucide-react'
import { useLayoutEffect, useRef } from 'react'
import { AI_PROVIDERS, LOCAL_AI_PROVIDER } from '../../../shared/ai/providers.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { Spinner } from '../../foundation/controls/Spinner.tsx'
import { useCopied } from '../../foundation/useCopied.ts'
import { ProviderName } from '../models/ProviderName.tsx'
import type { Evaluation } from './useEvaluation.ts'

const WORDS = {
  grade: { working: 'is grading…', from: 'Grade from', part: 'a grade' },
  privacy: { working: 'is checking…', from: 'Privacy check from', part: 'a privacy check' },
}

/** What a model said of the item; it stands above the item's text. */
export function EvaluationCard({ evaluation }: { evaluation: Evaluation }) {
  const { enabled, result, stop, close } = evaluation
  const { copied, copyText } = useCopied()
  const content = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each piece that arrives
  useLayoutEffect(() => {
    if (result?.streaming && content.current) {
      content.current.scrollTop = content.current.scrollHeight
    }
  }, [result?.text])
  if (!enabled || !result) return null

  const { kind, text, provider, streaming, stopped } = result
  const words = WORDS[kind]
  const name = (
    <ProviderName label={AI_PROVIDERS[provider].label} local={provider === LOCAL_AI_PROVIDER} />
  )
  return (
    <section
      aria-label="Evaluation"
      className="flex shrink-0 flex-col gap-2.5 rounded-card border bg-card p-3"
    >
      <header className="flex items-center gap-2 text-text-2">
        {streaming ? <Spinner /> : <ClipboardCheck aria-hidden className="text-accent" />}
        <span className="min-w-0 flex-1">
          {streaming ? (
            <>
              {name} {words.working}
            </>
          ) : (
            <>
              {words.from} {name}
            </>
          )}
        </span>
        {streaming && (
          <Button variant="outline" size="row" onClick={stop}>
            <Square aria-hidden />
            Stop
          </Button>
        )}
      </header>
      <div ref={content} className="max-h-72 overflow-y-auto text-body whitespace-pre-wrap">
        {text}
      </div>
      {stopped && (
        <p role="status" className="text-small text-ember">
          You stopped this early, so it is only part of {words.part}.
        </p>
      )}
      <footer className="flex justify-end gap-2">
        <Button variant="outline" size="sm" disabled={streaming} onClick={() => copyText(text)}>
          {copied ? <Check aria-hidden /> : <Copy aria-hidden />}
          {copied ? 'Copied' : 'Copy notes'}
        </Button>
        <Button variant="outline" size="sm" onClick={close}>
          Close
        </Button>
      </footer>
    </section>
  )
}
