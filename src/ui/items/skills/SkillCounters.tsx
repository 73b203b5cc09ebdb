import { MessageLines } from './MessageLines.tsx'
import type { SkillCardMessage } from './messages.ts'

interface SkillCountersProps {
  characters: number
  lines: number
  messages: readonly SkillCardMessage[]
}

/** How long a SKILL.md is, and what there is to say about the whole of it. */
export function SkillCounters({ characters, lines, messages }: SkillCountersProps) {
  return (
    <div className="flex flex-col gap-1">
      <p className="text-caption text-text-3">
        SKILL.md: {characters.toLocaleString()} {characters === 1 ? 'character' : 'characters'} ·{' '}
        {lines.toLocaleString()} {lines === 1 ? 'line' : 'lines'}
      </p>
      <MessageLines messages={messages} />
    </div>
  )
}
