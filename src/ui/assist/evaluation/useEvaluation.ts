import { useEffect, useRef, useState } from 'react'
import type { AiProviderId } from '../../../shared/ai/providers.ts'
import { postProcessAssist } from '../../../shared/ai/requests/cleanReply.ts'
import type { AiModelChoice } from '../models/modelChoice.ts'
import type { PartialAnswer } from '../partialAnswer.ts'
import { LEFT, useAiAssist } from '../useAiAssist.tsx'

export type EvaluationKind = 'grade' | 'privacy'

interface EvaluatedItem {
  kind: 'block' | 'prompt' | 'document'
  id: string
  /** As it reads now; undefined while that isn't known. */
  text: string | undefined
}

interface EvaluationResult {
  kind: EvaluationKind
  text: string
  provider: AiProviderId
  streaming: boolean
  /** Only part of it came. */
  partial: PartialAnswer | null
  /** What it is about. */
  itemText: string | undefined
}

export type Evaluation = ReturnType<typeof useEvaluation>

/** Follows one evaluation of a saved item. */
export function useEvaluation(item: EvaluatedItem) {
  const assist = useAiAssist()
  const [running, setRunning] = useState(false)
  const [result, setResult] = useState<EvaluationResult | null>(null)
  const current = useRef<AbortController | null>(null)
  useEffect(() => () => current.current?.abort(LEFT), [])

  async function run(kind: EvaluationKind, { provider, model }: AiModelChoice) {
    if (!assist) return
    current.current?.abort()
    const stream = new AbortController()
    current.current = stream
    const isCurrent = () => current.current === stream
    setRunning(true)
    const former = result?.streaming ? null : result
    setResult(null)

    let shown: EvaluationResult | null = null
    let hasEnded = false
    const show = (next: EvaluationResult | null) => {
      shown = next
      setResult(next)
    }
    const showReceived = (partial: EvaluationResult['partial']) => {
      const { text } = postProcessAssist('', shown?.text ?? '', { advice: true })
      show(shown && text !== '' ? { ...shown, text, streaming: false, partial } : null)
    }
    const itemKind = item.kind === 'block' ? 'block' : 'prompt'
    await assist.requestStream(
      { target: kind, itemKind, itemId: item.id, provider, ...(model && { model }) },
      {
        signal: stream.signal,
        noticeSubject: item.kind,
        onEvent(event) {
          if (!isCurrent()) return
          if (event.type === 'start') {
            const { provider } = event
            const itemText = item.text
            return show({ kind, text: '', provider, streaming: true, partial: null, itemText })
          }
          if (event.type === 'delta') {
            return shown && show({ ...shown, text: shown.text + event.text })
          }
          hasEnded = true
          if (event.type === 'error') return event.isRefusal ? show(null) : showReceived('failed')
          const partial = event.cutOff ? (event.cutOffBy ?? 'failed') : null
          if (shown) show({ ...shown, text: event.text, streaming: false, partial })
        },
      },
    )
    if (!isCurrent()) return
    setRunning(false)
    if (hasEnded) return
    if (shown) showReceived('stopped')
    else show(former) // nothing was asked
  }

  const isKnown = result?.itemText !== undefined && item.text !== undefined
  return {
    enabled: assist?.available ?? false,
    running,
    result,
    /** The item reads otherwise than when it was asked about. */
    isOutdated: isKnown && result.itemText !== item.text,
    run,
    stop: () => current.current?.abort(),
    close() {
      current.current?.abort()
      current.current = null
      setRunning(false)
      setResult(null)
    },
  }
}
