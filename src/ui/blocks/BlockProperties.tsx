import { memo, useId } from 'react'
import { useFeature } from '../foundation/state/useSettings.tsx'
import { CollapsibleProperties } from '../items/CollapsibleProperties.tsx'
import { BlockTypeSelect } from '../items/form/BlockTypeSelect.tsx'
import type { NewPlace } from '../items/form/useNewPlace.ts'
import { TagsInput } from '../items/TagsInput.tsx'
import { LocationField } from '../library/folders/LocationField.tsx'
import type { BlockDraft } from './blockDraft.ts'

interface BlockPropertiesProps extends Pick<BlockDraft, 'type' | 'tags'>, Partial<NewPlace> {
  onChange: (change: Partial<BlockDraft>) => void
}

/** What a block has besides its name and text; not drawn anew while these are typed. */
export const BlockProperties = memo(
  ({ type, tags, place, choosePlace, onChange }: BlockPropertiesProps) => {
    const hasTags = useFeature('tags')
    const id = useId()
    return (
      <CollapsibleProperties>
        <BlockTypeSelect value={type} onChange={(type) => onChange({ type })} />
        {place && choosePlace && <LocationField place={place} onChange={choosePlace} />}
        {hasTags && (
          <TagsInput id={`${id}-tags`} value={tags} onChange={(tags) => onChange({ tags })} />
        )}
      </CollapsibleProperties>
    )
  },
)
