import { ClipboardCheck, Square, TriangleAlert } from 'lucide-react'
import { type MouseEvent, type ReactNode, useLayoutEffect, useRef } from 'react'
import { AI_PROVIDERS, LOCAL_AI_PROVIDER } from '../../../shared/ai/providers.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { CopyLabel } from '../../foundation/controls/CopyLabel.tsx'
import { Spinner } from '../../foundation/controls/Spinner.tsx'
import { useCopied } from '../../foundation/useCopied.ts'
import { ProviderName } from '../models/ProviderName.tsx'
import { whatHelps, whyPartial } from '../partialAnswer.ts'
import type { Evaluation } from './useEvaluation.ts'

const WORDS = {
  grade: { working: 'is grading…', from: 'Grade from', part: 'a grade' },
  privacy: { working: 'is checking…', from: 'Privacy check from', part: 'a privacy check' },
}

/** What a model said of the item; it stands above the item's text. */
export function EvaluationCard({ evaluation }: { evaluation: Evaluation }) {
  const { enabled, result, isOutdated, stop, close } = evaluation
  const { copied, copyText } = useCopied()
  const content = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each piece that arrives
  useLayoutEffect(() => {
    const { current } = content
    // What is finished is read from its beginning.
    if (current) current.scrollTop = result?.streaming ? current.scrollHeight : 0
  }, [result?.text, result?.streaming])
  if (!enabled || !result) return null

  /** Both buttons go with what they end: the keyboard goes on in the pane. */
  const leave = (end: () => void) => (event: MouseEvent) => {
    const pane = event.currentTarget.closest<HTMLElement>('[data-detail-pane]')
    pane?.focus({ preventScroll: true })
    end()
  }
  const { kind, text, provider, streaming, partial } = result
  const words = WORDS[kind]
  const name = (
    <ProviderName label={AI_PROVIDERS[provider].label} local={provider === LOCAL_AI_PROVIDER} />
  )
  return (
    <section
      aria-label="Evaluation"
      className="shrink-0 overflow-hidden rounded-card border bg-card"
    >
      <header className="flex min-h-10 items-center gap-2 border-b py-1.5 pr-1.5 pl-3.5">
        {streaming ? <Spinner /> : <ClipboardCheck aria-hidden className="text-accent" />}
        <span role="status" className="min-w-0 flex-1 font-medium wrap-anywhere">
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
          <Button variant="outline" size="row" onClick={leave(stop)}>
            <Square aria-hidden />
            Stop
          </Button>
        )}
      </header>
      <div
        ref={content}
        dir="auto"
        className="max-h-72 overflow-y-auto px-3.5 py-2.5 text-body wrap-anywhere whitespace-pre-wrap"
      >
        {text}
      </div>
      {partial && (
        <Warning>
          {whyPartial(partial, provider)}, so it is only part of {words.part}.
          {` ${whatHelps(partial)}`}
        </Warning>
      )}
      {isOutdated && !streaming && (
        <Warning>The text has changed since. Evaluate it again.</Warning>
      )}
      <footer className="flex flex-wrap justify-end gap-2 border-t px-3 py-2">
        <Button variant="outline" size="sm" disabled={streaming} onClick={() => copyText(text)}>
          <CopyLabel copied={copied}>Copy notes</CopyLabel>
        </Button>
        <Button variant="outline" size="sm" onClick={leave(close)}>
          Close
        </Button>
      </footer>
    </section>
  )
}

function Warning({ children }: { children: ReactNode }) {
  return (
    <p role="status" className="flex gap-2 border-t bg-ember-tint px-3.5 py-2 text-small">
      <TriangleAlert aria-hidden className="mt-0.5 text-ember" />
      <span>{children}</span>
    </p>
  )
}
