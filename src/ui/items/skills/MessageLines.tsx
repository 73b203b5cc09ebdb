import type { ReactNode } from 'react'
import type { SkillCardMessage } from './messages.ts'

interface MessageLinesProps {
  messages: readonly SkillCardMessage[]
  /** After them. */
  children?: ReactNode
}

/** What is wrong with a field of a Skill, or worth a thought. */
export function MessageLines({ messages, children }: MessageLinesProps) {
  if (messages.length === 0 && !children) return null
  return (
    <div className="flex flex-col items-start gap-1 text-caption wrap-anywhere">
      {messages.map(({ kind, message }, index) => (
        <p
          // biome-ignore lint/suspicious/noArrayIndexKey: a note may stand there twice
          key={index}
          role={kind === 'problem' ? 'alert' : undefined}
          className={kind === 'problem' ? 'text-danger' : 'text-ember'}
        >
          {message}
        </p>
      ))}
      {children}
    </div>
  )
}
