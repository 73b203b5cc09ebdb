import { Sparkles, Square, TriangleAlert } from 'lucide-react'
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { AI_PROVIDERS, LOCAL_AI_PROVIDER } from '../../../shared/ai/providers.ts'
import { writtenText } from '../../../shared/markdown/writtenText.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { CopyLabel } from '../../foundation/controls/CopyLabel.tsx'
import { Spinner } from '../../foundation/controls/Spinner.tsx'
import { useCopied } from '../../foundation/useCopied.ts'
import { MarkdownDocumentView } from '../../markdown/MarkdownDocumentView.tsx'
import { MarkdownView } from '../../markdown/MarkdownView.tsx'
import { ProviderName } from '../models/ProviderName.tsx'
import { whatHelps, whyPartial } from '../partialAnswer.ts'
import { DiffText } from './DiffText.tsx'
import { diffLines } from './lineDiff.ts'
import type { Rewrite, Suggestion } from './useRewrite.ts'

interface SuggestionCardProps {
  rewrite: Rewrite
  /** The editor's text now. */
  text: string
  /** The person hasn't touched it: others have changed what is new in it. */
  isOthersText?: boolean
  asDocument?: boolean
}

/** Stands below the editor as long as there is a suggestion. */
export function SuggestionCard({ rewrite, ...props }: SuggestionCardProps) {
  const { suggestion } = rewrite
  if (!suggestion) return null
  return <Card key={suggestion.run.runId} rewrite={rewrite} suggestion={suggestion} {...props} />
}

interface CardProps extends SuggestionCardProps {
  suggestion: Suggestion
}

function Card(props: CardProps) {
  const { rewrite, suggestion, text, isOthersText = false, asDocument = false } = props
  const { provider, streaming, partial } = suggestion
  const [showsChanges, setShowsChanges] = useState(false)
  const { copied, copyText } = useCopied()
  const card = useRef<HTMLElement>(null)
  const content = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: again with what else it shows
  useEffect(() => {
    card.current?.scrollIntoView({ block: 'nearest' })
  }, [streaming, showsChanges])
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each piece that arrives
  useLayoutEffect(() => {
    const { current } = content
    // What is finished is read from its beginning.
    if (current) current.scrollTop = streaming ? current.scrollHeight : 0
  }, [suggestion.text, streaming, showsChanges])

  const name = (
    <ProviderName label={AI_PROVIDERS[provider].label} local={provider === LOCAL_AI_PROVIDER} />
  )
  const isWhole = partial === null && suggestion.text.trim() !== text.trim()
  const written = asDocument ? (text: string) => text : writtenText
  const View = asDocument ? MarkdownDocumentView : MarkdownView
  return (
    <section
      ref={card}
      aria-label="AI assist suggestion"
      className="shrink-0 overflow-hidden rounded-card border bg-card"
    >
      <header className="flex flex-wrap items-center gap-x-2 border-b py-1.5 pr-1.5 pl-3.5">
        {streaming ? <Spinner /> : <Sparkles aria-hidden className="text-accent" />}
        <span role="status" className="flex-1 basis-44 font-medium wrap-anywhere">
          {streaming ? <>{name} is writing…</> : <>Suggestion from {name}</>}
        </span>
        <Button
          variant="ghost"
          size="row"
          className="ml-auto"
          aria-pressed={showsChanges}
          disabled={streaming}
          onClick={() => setShowsChanges(!showsChanges)}
        >
          {showsChanges ? 'Hide changes' : 'Show changes'}
        </Button>
      </header>
      <div ref={content} className="max-h-[min(18rem,32cqh)] overflow-y-auto px-2 py-2.5">
        {showsChanges ? (
          <Changes from={written(text)} to={written(suggestion.text)} />
        ) : (
          <div className="px-1.5">
            <View text={suggestion.text} />
          </div>
        )}
      </div>
      {isMuchShorter(suggestion) && (
        <p className="border-t px-3.5 py-2 text-small text-text-2">
          This suggestion has {suggestion.text.length.toLocaleString()} characters, your text{' '}
          {suggestion.sentText.length.toLocaleString()}.
        </p>
      )}
      <Warnings warnings={warningsOf(suggestion, text, isOthersText)} />
      <footer className="flex flex-wrap justify-end gap-2 border-t px-3 py-2">
        {streaming && (
          <Button variant="outline" size="sm" onClick={rewrite.stop}>
            <Square aria-hidden />
            Stop
          </Button>
        )}
        <Button variant="outline" size="sm" disabled={streaming} onClick={rewrite.discard}>
          Discard
        </Button>
        {partial === 'failed' ? (
          <Button variant="outline" size="sm" onClick={() => copyText(written(suggestion.text))}>
            <CopyLabel copied={copied}>Copy text</CopyLabel>
          </Button>
        ) : (
          <Button
            variant={isWhole ? 'default' : 'outline'}
            size="sm"
            disabled={streaming}
            onClick={rewrite.accept}
          >
            Accept
          </Button>
        )}
      </footer>
    </section>
  )
}

function Warnings({ warnings }: { warnings: readonly string[] }) {
  if (warnings.length === 0) return null
  return (
    <div
      role="status"
      className="flex gap-2 border-t bg-ember-tint px-3.5 py-2 text-small wrap-anywhere"
    >
      <TriangleAlert aria-hidden className="mt-0.5 text-ember" />
      <div className="flex flex-col gap-1">
        {warnings.map((warning) => (
          <p key={warning}>{warning}</p>
        ))}
      </div>
    </div>
  )
}

/** Models write "the rest stays the same", and the end of a long text is out of sight. */
function isMuchShorter({ streaming, partial, text, sentText }: Suggestion): boolean {
  return !streaming && !partial && sentText.length > 1000 && text.length < sentText.length / 2
}

function warningsOf(suggestion: Suggestion, text: string, isOthersText: boolean): string[] {
  const { missingTokens, partial, sentText, provider, streaming } = suggestion
  if (streaming) return []
  if (partial === 'failed') {
    return ["This is all that came, so it can't replace your text. Copy what is worth keeping."]
  }
  const warnings: string[] = []
  if (missingTokens.length > 0) {
    const tokens = missingTokens.join(', ')
    warnings.push(`This suggestion leaves out ${tokens}. Check it before you accept.`)
  }
  if (partial) {
    const why = `${whyPartial(partial, provider)}, so it is only part of a suggestion.`
    const next = 'Accept replaces all of your text with what is shown.'
    warnings.push([why, whatHelps(partial), next].filter((part) => part !== '').join(' '))
  }
  if (text !== sentText) {
    const who = isOthersText ? 'Somebody else' : 'You'
    const when = isOthersText ? 'after you asked' : 'after asking'
    warnings.push(
      `${who} changed the text ${when} for this suggestion. Accept replaces all of it, including those changes.`,
    )
  }
  return warnings
}

/** The two texts line by line; blank lines don't count. */
function Changes({ from, to }: { from: string; to: string }) {
  const lines = useMemo(() => diffLines(from, to, { ignoreBlankLines: true }), [from, to])
  if (lines.every(({ kind }) => kind === 'same')) {
    return (
      <p className="px-1.5 text-text-3">
        {from.trim() === to.trim()
          ? 'No changes from your current text.'
          : 'Only the spacing between lines is different.'}
      </p>
    )
  }
  return <DiffText lines={lines} />
}
