import { ChevronDown, WandSparkles } from 'lucide-react'
import { Fragment } from 'react'
import { cn } from '../../foundation/controls/cn.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../foundation/controls/DropdownMenu.tsx'
import { Hint } from '../../foundation/controls/Tooltip.tsx'
import { LibraryMark } from '../../library/LibraryBadge.tsx'
import { SkillTexts } from './SkillTexts.tsx'
import { MISSING_SKILL, type SkillChoice, type SkillState, skillState } from './skillChoices.ts'

interface SkillPickerProps {
  skills: readonly SkillChoice[]
  value: string | null
  onChange: (skillId: string | null) => void
  disabled: boolean
  'aria-labelledby': string
}

const GROUPS = [
  { id: 'builtIn', heading: null },
  { id: 'skill', heading: 'Your skills' },
  { id: 'document', heading: 'Your documents' },
] as const

/** Chooses the instructions that a chat follows. */
export function SkillPicker({ skills, value, onChange, disabled, ...props }: SkillPickerProps) {
  const state = skillState(value, skills)
  return (
    <DropdownMenu modal={false}>
      <Hint text={hintFor(state)}>
        <DropdownMenuTrigger
          disabled={disabled}
          className="field flex h-8 max-w-72 min-w-0 items-center gap-1.5 px-2.25 disabled:opacity-50"
          {...props}
        >
          {state.kind === 'chosen' && (
            <WandSparkles aria-hidden className="size-3.5 shrink-0 text-text-3" />
          )}
          <span dir="auto" className={cn('truncate', state.kind !== 'chosen' && 'text-text-3')}>
            {labelOf(state)}
          </span>
          {state.kind === 'chosen' && <LibraryMark libraryId={state.skill.libraryId} />}
          <ChevronDown aria-hidden className="size-3.5 shrink-0 text-text-3" />
        </DropdownMenuTrigger>
      </Hint>
      <DropdownMenuContent align="end" className="w-80">
        {GROUPS.map(({ id, heading }) => {
          const members = skills.filter(({ group }) => group === id)
          return (
            <Fragment key={id}>
              {heading && members.length > 0 && (
                <p className="px-2 pt-2 pb-1 text-caption font-medium text-text-3">{heading}</p>
              )}
              {members.map((skill) => (
                <DropdownMenuItem
                  key={skill.id}
                  checked={skill.id === value}
                  onSelect={() => onChange(skill.id)}
                >
                  <SkillTexts skill={skill} />
                </DropdownMenuItem>
              ))}
            </Fragment>
          )
        })}
        <DropdownMenuSeparator />
        <DropdownMenuItem checked={value === null} onSelect={() => onChange(null)}>
          No skill
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

function labelOf(state: SkillState): string {
  if (state.kind === 'chosen') {
    const { name, place } = state.skill
    return place ? `${name} · ${place}` : name
  }
  return state.kind === 'missing' ? 'Skill not found' : 'No skill'
}

function hintFor(state: SkillState): string {
  switch (state.kind) {
    case 'chosen':
      return state.skill.place ? labelOf(state) : state.skill.description || state.skill.name
    case 'missing':
      return MISSING_SKILL
    case 'none':
      return 'A skill gives the chat instructions to follow, such as how to build a prompt with you.'
  }
}
