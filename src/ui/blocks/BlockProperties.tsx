import { memo, useId } from 'react'
import { Label } from '../foundation/controls/Label.tsx'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useFeature } from '../foundation/state/useSettings.tsx'
import { CollapsibleProperties } from '../items/CollapsibleProperties.tsx'
import { BlockTypeSelect } from '../items/form/BlockTypeSelect.tsx'
import { TagsInput } from '../items/TagsInput.tsx'
import { FolderSelect } from '../library/folders/FolderSelect.tsx'
import type { BlockDraft } from './blockDraft.ts'

interface BlockPropertiesProps extends Pick<BlockDraft, 'type' | 'tags' | 'folderId'> {
  onChange: (change: Partial<BlockDraft>) => void
}

/** What a block has besides its name and text; not drawn anew while these are typed. */
export const BlockProperties = memo(({ type, tags, folderId, onChange }: BlockPropertiesProps) => {
  const { folders } = useAppData()
  const hasTags = useFeature('tags')
  const id = useId()
  return (
    <CollapsibleProperties>
      <BlockTypeSelect value={type} onChange={(type) => onChange({ type })} />
      {folderId !== undefined && (
        <div className="flex flex-col gap-1.5">
          <Label htmlFor={`${id}-location`}>Location</Label>
          <FolderSelect
            id={`${id}-location`}
            folders={folders}
            value={folderId}
            onChange={(folderId) => onChange({ folderId })}
          />
        </div>
      )}
      {hasTags && (
        <TagsInput id={`${id}-tags`} value={tags} onChange={(tags) => onChange({ tags })} />
      )}
    </CollapsibleProperties>
  )
})
