import { memo, useId } from 'react'
import type { PromptKind } from '../../../shared/items.ts'
import { SKILL_DESCRIPTION_LIMIT } from '../../../shared/skills/limits.ts'
import { cn } from '../../foundation/controls/cn.ts'
import { Label } from '../../foundation/controls/Label.tsx'
import { Textarea } from '../../foundation/controls/Textarea.tsx'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import { LocationField } from '../../library/folders/LocationField.tsx'
import { CollapsibleProperties } from '../CollapsibleProperties.tsx'
import { TagsInput } from '../TagsInput.tsx'
import { CategorySelect } from './CategorySelect.tsx'
import { MaxCharsControl } from './MaxCharsControl.tsx'
import type { NewPlace } from './useNewPlace.ts'

interface Properties {
  category: string
  tags: readonly string[]
  // Each of these only where it is edited here.
  description?: string
  maxCharCount?: number | null
}

/** The place: only of a new one. */
interface PromptPropertiesProps extends Properties, Partial<NewPlace> {
  kind: PromptKind
  /** Always the same function. */
  onChange: (change: Partial<Properties>) => void
}

/** What a prompt has besides its name and text; not drawn anew while these are typed. */
export const PromptProperties = memo(
  ({
    kind,
    category,
    tags,
    place,
    choosePlace,
    description,
    maxCharCount,
    onChange,
  }: PromptPropertiesProps) => {
    const hasTags = useFeature('tags')
    const id = useId()
    return (
      <CollapsibleProperties>
        <div className="@container">
          <div className="grid grid-flow-dense grid-cols-1 items-start gap-3 @min-[400px]:grid-cols-2">
            <CategorySelect value={category} onChange={(category) => onChange({ category })} />
            {place && choosePlace && <LocationField place={place} onChange={choosePlace} />}
            {description !== undefined && (
              <div className="col-span-full flex flex-col gap-1.5">
                <Label htmlFor={`${id}-description`}>Description</Label>
                <Textarea
                  id={`${id}-description`}
                  placeholder={kind === 'prompt' ? 'What is this prompt for?' : undefined}
                  value={description}
                  onChange={(event) => onChange({ description: event.target.value })}
                  className="field-sizing-content max-h-29 resize-none"
                />
              </div>
            )}
            {hasTags && (
              // Beside the category, where nothing else is.
              <div className={cn(place && 'col-span-full')}>
                <TagsInput id={`${id}-tags`} value={tags} onChange={(tags) => onChange({ tags })} />
              </div>
            )}
            {maxCharCount !== undefined && (
              <div className="col-span-full">
                <MaxCharsControl
                  key={String(kind === 'skill')}
                  value={maxCharCount}
                  onChange={(maxCharCount) => onChange({ maxCharCount })}
                  {...(kind === 'skill' && SKILL_LIMIT)}
                />
              </div>
            )}
          </div>
        </div>
      </CollapsibleProperties>
    )
  },
)

const SKILL_LIMIT = {
  defaultValue: SKILL_DESCRIPTION_LIMIT,
  max: SKILL_DESCRIPTION_LIMIT,
  help: 'Applies to the description of this Skill.',
}
