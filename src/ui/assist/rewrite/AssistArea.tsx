import { type ReactNode, useEffect, useEffectEvent, useRef } from 'react'
import { ASSIST_ATTRIBUTE, ASSIST_EVENT } from '../../foundation/assistShortcut.ts'
import { cn } from '../../foundation/controls/cn.ts'
import { isComposing } from '../../foundation/controls/openLayers.ts'
import { firstModelOf } from '../models/modelChoice.ts'
import { useAiAssist } from '../useAiAssist.tsx'
import type { Rewrite } from './useRewrite.ts'

interface AssistAreaProps {
  rewrite: Rewrite
  className?: string
  children: ReactNode
}

/** Around an editor: there, the keyboard shortcut of AI assist improves its text. */
export function AssistArea({ rewrite, className, children }: AssistAreaProps) {
  const { providers = [], defaultProvider = 'local' } = useAiAssist() ?? {}
  const { enabled } = rewrite
  const area = useRef<HTMLDivElement>(null)
  const improve = useEffectEvent(() =>
    rewrite.run({ instruction: '', ...firstModelOf(defaultProvider, providers) }),
  )
  /** While a model writes, Escape stops that: else it would end the edit, and the answer be lost. */
  const takeEscape = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Escape' || !rewrite.running || isComposing(event)) return
    event.stopPropagation()
    rewrite.stop()
  })
  useEffect(() => {
    const element = area.current
    if (!enabled || !element) return
    const on = new AbortController()
    element.addEventListener(ASSIST_EVENT, () => void improve(), { signal: on.signal })
    element.addEventListener('keydown', (event) => takeEscape(event), { signal: on.signal })
    return () => on.abort()
  }, [enabled])
  return (
    <div
      ref={area}
      {...(enabled && { [ASSIST_ATTRIBUTE]: '' })}
      data-suggested={rewrite.suggestion ? '' : undefined}
      // A short text and what is suggested for it are in sight together.
      className={cn('data-suggested:[&_.text-editor]:min-h-0', className)}
    >
      {children}
    </div>
  )
}
