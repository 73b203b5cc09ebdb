import { Textarea } from '../foundation/controls/Textarea.tsx'

/** The finished SKILL.md of a Skill, to read. */
export function SkillMdFileText({ text }: { text: string }) {
  return (
    <Textarea
      readOnly
      aria-label="SKILL.md file text"
      spellCheck={false}
      value={text}
      className="min-h-0 flex-1 resize-none font-mono text-small focus:shadow-none"
    />
  )
}
