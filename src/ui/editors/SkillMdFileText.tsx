import { cn } from '../foundation/controls/cn.ts'
import { Textarea } from '../foundation/controls/Textarea.tsx'

/** The finished SKILL.md of a Skill, to read. */
export function SkillMdFileText({ text, className }: { text: string; className?: string }) {
  return (
    <Textarea
      readOnly
      aria-label="SKILL.md file text"
      spellCheck={false}
      value={text}
      className={cn('resize-none font-mono text-small focus:shadow-none', className)}
    />
  )
}
