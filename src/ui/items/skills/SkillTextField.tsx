import { type ReactNode, useId } from 'react'
import { Input } from '../../foundation/controls/Input.tsx'
import { Label } from '../../foundation/controls/Label.tsx'
import { MessageLines } from './MessageLines.tsx'
import type { SkillCardMessage } from './messages.ts'

/** What these texts are made of is no language, and nothing that a browser has seen before. */
export const PLAIN_FIELD = { autoComplete: 'off', spellCheck: false } as const

interface SkillTextFieldProps {
  label: string
  value: string
  onChange: (value: string) => void
  messages: readonly SkillCardMessage[]
  /** After the messages. */
  children?: ReactNode
}

/** A field of a Skill's front matter, with what its check says. */
export function SkillTextField({
  label,
  value,
  onChange,
  messages,
  children,
}: SkillTextFieldProps) {
  const id = useId()
  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      <Label htmlFor={id}>{label}</Label>
      <Input
        id={id}
        {...PLAIN_FIELD}
        aria-invalid={messages.some(({ kind }) => kind === 'problem') || undefined}
        value={value}
        onChange={(event) => onChange(event.target.value)}
        className="font-mono text-small"
      />
      <MessageLines messages={messages}>{children}</MessageLines>
    </div>
  )
}
