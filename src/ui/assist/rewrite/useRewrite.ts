import { type RefObject, useEffect, useRef, useState } from 'react'
import type { AiProviderId } from '../../../shared/ai/providers.ts'
import { postProcessAssist } from '../../../shared/ai/requests/cleanReply.ts'
import { findMissingTokens } from '../../../shared/ai/requests/tokens.ts'
import type { AcceptedAiRun } from '../../../shared/ai/runs.ts'
import { afterThoughts } from '../../../shared/ai/thoughts.ts'
import { textFromAi } from '../../../shared/markdown/textFromAi.ts'
import type { TextEditorHandle } from '../../editors/MarkdownRichEditor.tsx'
import { useLatestCallback } from '../../foundation/useLatestCallback.ts'
import type { AiModelChoice } from '../models/modelChoice.ts'
import type { PartialAnswer } from '../partialAnswer.ts'
import { LEFT, useAiAssist } from '../useAiAssist.tsx'
import { useAcceptedSteps } from './useAcceptedSteps.ts'

/** The text that AI assist can rewrite, and what a model should know of it. */
export interface RewriteTarget {
  target: 'block' | 'embeddedBlock' | 'staticPrompt' | 'markdownDoc'
  /** Of the saved item that the text belongs to. */
  itemId?: string | null | undefined
  blockType?: string | undefined
  name?: string | undefined
  /** Of a document, braces are mere text; in a Skill, what they name is filled in. */
  isSkill?: boolean
  /** The next save may say that AI had a part in it. Null: what was accepted was undone. */
  onAccept: (run: AcceptedAiRun | null) => void
}

export interface Suggestion {
  text: string
  provider: AiProviderId
  /** What it rewrites. */
  sentText: string
  run: AcceptedAiRun
  streaming: boolean
  /**
   * Only part of it came. One that failed can be read and copied, but not accepted.
   */
  partial: PartialAnswer | null
  missingTokens: readonly string[]
}

export interface RewriteRequest extends AiModelChoice {
  /** Empty for a general improvement. */
  instruction: string
}

export interface Rewrite {
  /** There is a text to rewrite, and a provider that can. */
  enabled: boolean
  running: boolean
  suggestion: Suggestion | null
  /** What the person has typed for a run: it stays until a model has answered it. */
  typed: RefObject<string>
  run: (request: RewriteRequest) => Promise<void>
  stop: () => void
  accept: () => void
  discard: () => void
}

interface RewriteOptions {
  text: string
  /** Has the keyboard again after each step, whose button mostly goes with it. */
  editor: RefObject<TextEditorHandle | null>
  target: RewriteTarget | undefined
}

/** Whoever left an editor without a decision finds its suggestion again, as long as the text is the same. */
const undecided = new Set<Suggestion>()

function undecidedFor(text: string, target: RewriteTarget | undefined): Suggestion | null {
  // All that is new begins without one, also each of a prompt's own blocks.
  if (text === '') return null
  const itemId = target?.itemId ?? null
  // Made before its item was, it goes with the text.
  const isFor = ({ run, sentText }: Suggestion) =>
    run.target === target?.target &&
    (run.itemId === null || run.itemId === itemId) &&
    sentText === text
  return [...undecided].findLast(isFor) ?? null
}

/** Follows one suggestion for an editor's text, from the question to the person's decision. */
export function useRewrite({ text, editor, target }: RewriteOptions): Rewrite {
  const assist = useAiAssist()
  const [running, setRunning] = useState(false)
  const [suggestion, setSuggestion] = useState(() => undecidedFor(text, target))
  const typed = useRef('')
  const current = useRef<AbortController | null>(null)
  const leave = useLatestCallback(() => {
    current.current?.abort(LEFT)
    if (suggestion && !suggestion.streaming) undecided.add(suggestion)
  })
  useEffect(() => leave, [leave])
  const noteAccepted = useAcceptedSteps(text, (run) => target?.onAccept(run))

  function drop() {
    if (suggestion) undecided.delete(suggestion)
    setSuggestion(null)
  }

  async function run({ instruction, provider, model }: RewriteRequest) {
    if (!assist || !target) return
    editor.current?.focus()
    current.current?.abort()
    const stream = new AbortController()
    current.current = stream
    const isCurrent = () => current.current === stream
    setRunning(true)
    // It stays until there is another one.
    const former = suggestion?.streaming ? null : suggestion
    if (former) undecided.add(former)
    setSuggestion(null)

    const { itemId = null, name, blockType } = target
    const hasType = target.target === 'block' || target.target === 'embeddedBlock'
    const markdown = target.target === 'markdownDoc'
    let received = ''
    let hasEnded = false
    let startedRunId = ''
    let started: Pick<Suggestion, 'provider' | 'run' | 'sentText'> | null = null
    const show = (part: Pick<Suggestion, 'text'> & Partial<Suggestion>) => {
      if (!started || !isCurrent()) return
      if (former && !part.streaming) undecided.delete(former)
      const lost = target.isSkill && !part.streaming ? findMissingTokens(text, part.text) : []
      const written = markdown ? part.text : textFromAi(part.text, [text])
      setSuggestion({
        ...started,
        streaming: false,
        partial: null,
        missingTokens: lost,
        ...part,
        text: written,
      })
    }
    const showReceived = (partial: Suggestion['partial']) => {
      const said = `${instruction ?? ''}\n${text}`
      const answer = started && afterThoughts(received, { provider: started.provider, said })
      if (!answer?.trim()) return setSuggestion(former)
      show({ ...postProcessAssist(text, answer, { markdown }), partial })
    }

    // Pieces may come faster than a long text can be drawn.
    let frame = 0
    const showSoFar = () => {
      frame = 0
      if (!hasEnded && !stream.signal.aborted) show({ text: received, streaming: true })
    }

    await assist.requestStream(
      {
        target: target.target,
        text,
        ...(itemId && { itemId }),
        ...(hasType && blockType?.trim() && { blockType: blockType.trim() }),
        ...(name?.trim() && { name: name.trim() }),
        ...(instruction && { instruction }),
        provider,
        ...(model && { model }),
      },
      {
        signal: stream.signal,
        onEvent(event) {
          if (!isCurrent()) return
          if (event.type === 'start') {
            startedRunId = event.runId
            const run = { runId: event.runId, target: target.target, itemId }
            started = { provider: event.provider, run, sentText: text }
          } else if (event.type === 'delta') {
            received += event.text
            if (frame === 0) frame = requestAnimationFrame(showSoFar)
          } else if (event.type === 'done') {
            hasEnded = true
            if (instruction === typed.current.trim()) typed.current = ''
            const { text, missingTokens, cutOff, cutOffBy = 'failed' } = event
            const partial = cutOff ? cutOffBy : null
            show({ text, partial, ...(missingTokens && { missingTokens }) })
          } else {
            hasEnded = true
            if (event.isRefusal) setSuggestion(former)
            else showReceived('failed')
          }
        },
      },
    )
    if (!isCurrent()) return
    setRunning(false)
    if (!started) setSuggestion(former)
    if (hasEnded || !stream.signal.aborted) return
    if (stream.signal.reason !== LEFT) showReceived('stopped')
    const isEmpty = received.trim() === ''
    if (isEmpty && startedRunId) assist.reportOutcome(startedRunId, 'discarded')
  }

  function stop() {
    editor.current?.focus()
    current.current?.abort()
  }

  function decide(outcome: 'accepted' | 'discarded') {
    if (!suggestion || suggestion.streaming) return
    editor.current?.focus()
    if (suggestion.partial === 'failed') return drop()
    if (outcome === 'accepted') editor.current?.replaceText(suggestion.text)
    assist?.reportOutcome(suggestion.run.runId, outcome)
    if (outcome === 'accepted') noteAccepted(suggestion.run)
    drop()
  }

  const enabled = target !== undefined && (assist?.available ?? false)
  return {
    enabled,
    running,
    suggestion: enabled ? suggestion : null,
    typed,
    run: useLatestCallback(run),
    stop,
    accept: () => decide('accepted'),
    discard: () => decide('discarded'),
  }
}
