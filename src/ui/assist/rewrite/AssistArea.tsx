import { type ReactNode, useEffect, useEffectEvent, useRef } from 'react'
import { ASSIST_ATTRIBUTE, ASSIST_EVENT } from '../../foundation/assistShortcut.ts'
import { cn } from '../../foundation/controls/cn.ts'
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
  useEffect(() => {
    const element = area.current
    if (!enabled || !element) return
    const listener = () => void improve()
    element.addEventListener(ASSIST_EVENT, listener)
    return () => element.removeEventListener(ASSIST_EVENT, listener)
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
