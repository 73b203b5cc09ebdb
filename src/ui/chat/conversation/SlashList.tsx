import { useEffect, useRef } from 'react'
import { cn } from '../../foundation/controls/cn.ts'
import { PANEL } from '../../foundation/controls/menuStyle.ts'
import { SkillTexts } from '../skills/SkillTexts.tsx'
import type { SkillChoice } from '../skills/skillChoices.ts'

interface SlashListProps {
  id: string
  skills: readonly SkillChoice[]
  active: SkillChoice | undefined
  onActivate: (index: number) => void
  onPick: (skill: SkillChoice) => void
}

/** The skills that match what was typed after "/"; the keyboard stays in the message box. */
export function SlashList({ id, skills, active, onActivate, onPick }: SlashListProps) {
  const list = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: for each other row
  useEffect(() => {
    list.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest' })
  }, [active?.id])
  return (
    <div
      ref={list}
      id={id}
      role="listbox"
      aria-label="Skills"
      className={cn(
        PANEL,
        'absolute bottom-full left-0 mb-1.5 max-h-72 w-80 overflow-y-auto p-[3px]',
      )}
    >
      {skills.map((skill, index) => (
        // biome-ignore lint/a11y/useKeyWithClickEvents: the message box has the keys
        <div
          key={skill.id}
          id={`${id}-${skill.id}`}
          role="option"
          tabIndex={-1}
          aria-selected={skill === active}
          className="cursor-default rounded-row px-2 py-1.5 aria-selected:bg-press"
          onMouseDown={(event) => event.preventDefault()}
          onMouseMove={() => onActivate(index)}
          onClick={() => onPick(skill)}
        >
          <SkillTexts skill={skill} />
        </div>
      ))}
    </div>
  )
}
