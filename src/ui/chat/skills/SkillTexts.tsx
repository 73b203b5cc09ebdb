import { LibraryMark } from '../../library/LibraryBadge.tsx'
import type { SkillChoice } from './skillChoices.ts'

/** A skill in a list: what it is called, and what it is for. */
export function SkillTexts({ skill }: { skill: SkillChoice }) {
  const { name, libraryId, place, kindLabel, description, hasFiles } = skill
  return (
    <span className="flex min-w-0 flex-col">
      <span className="flex items-baseline gap-2">
        <span dir="auto" className="truncate font-medium">
          {name}
        </span>
        {kindLabel && <span className="shrink-0 text-caption text-text-3">{kindLabel}</span>}
        <LibraryMark libraryId={libraryId} className="self-center" />
        {place && (
          <span
            dir="auto"
            title={place}
            className="ms-auto max-w-1/2 shrink-0 truncate text-caption text-text-3"
          >
            {place}
          </span>
        )}
      </span>
      {description && (
        <span dir="auto" className="line-clamp-2 text-caption text-text-3">
          {description}
        </span>
      )}
      {hasFiles && (
        <span className="text-caption text-text-3">Chat can't read this Skill's files.</span>
      )}
    </span>
  )
}
