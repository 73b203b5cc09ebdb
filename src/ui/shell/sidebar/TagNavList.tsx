import { Trash2 } from 'lucide-react'
import { type MouseEvent, memo, useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { readingKey } from '../../../shared/text/readingKey.ts'
import { hasTag } from '../../../shared/text/tags.ts'
import { cn } from '../../foundation/controls/cn.ts'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import { TagDot } from '../../foundation/controls/TagDot.tsx'
import { LineRun } from '../../foundation/longLists/LineRun.tsx'
import { isMac } from '../../foundation/platform.ts'
import { clickTag, leaveGoneTags } from '../../foundation/state/appFilters.ts'
import { useAppData, useReloads } from '../../foundation/state/useAppData.tsx'
import { useAppFilters } from '../../foundation/state/useAppFilters.tsx'
import { useTellReadOnly } from '../../foundation/state/useTellReadOnly.ts'
import { toEntries } from '../../library/entries/entries.ts'
import { collectTags } from '../../library/entries/tags.ts'
import { DeleteTagDialog, type TagDeletion } from './DeleteTagDialog.tsx'
import { NAV_ROW_HEIGHT } from './FolderNavRow.tsx'
import { SidebarSection } from './SidebarSection.tsx'
import type { PickFilter } from './screenAfterFolderPick.ts'

/** The tags in use; what only archived items carry isn't listed. */
export function TagNavList({ pick }: { pick: PickFilter }) {
  const { blocks, prompts } = useAppData()
  const tags = useMemo(() => collectTags(blocks, prompts), [blocks, prompts])
  useGoneTags(tags)
  return tags.length > 0 && <TagList tags={tags} pick={pick} />
}

/** Where a tag has gone, nobody could tell why the lists are empty. "Back" may bring one, too. */
function useGoneTags(tags: readonly string[]) {
  const { activeTags, changeFilters } = useAppFilters()
  const everListed = useRef(tags)
  const leaveGone = useEffectEvent((active: ReadonlySet<string>, tags: readonly string[]) => {
    const kept = leaveGoneTags(active, everListed.current, tags)
    everListed.current = [...new Set([...everListed.current, ...tags])]
    if (kept !== active) changeFilters({ activeTags: kept })
  })
  useEffect(() => leaveGone(activeTags, tags), [activeTags, tags])
}

interface TagListProps {
  tags: readonly string[]
  pick: PickFilter
}

/** Most changes of an item leave the tags as they are: then it isn't drawn again. */
const TagList = memo(({ tags, pick }: TagListProps) => {
  const { reloadArchived, latestLists } = useReloads()
  const { activeTags, activeLibraryId, handleTagClick } = useAppFilters()
  const tellReadOnly = useTellReadOnly()
  const activeKeys = new Set([...activeTags].map(readingKey))
  const [deletion, setDeletion] = useState<TagDeletion | null>(null)

  function pickTag(tag: string, compound: boolean) {
    const tags = clickTag(activeTags, tag, compound)
    const isOn = tags.has(tag)
    const picked = { activeTags: isOn ? tags : new Set([tag]) }
    pick(() => handleTagClick(tag, compound), picked, isOn)
  }
  async function askToDelete(tag: string) {
    // The archived items lose the tag too, and may not have been read yet.
    await reloadArchived().catch(() => {})
    const { blocks, archivedBlocks, prompts, archivedPrompts } = latestLists()
    // Where the sidebar shows one library, the others keep theirs.
    const tagged = toEntries(
      [...blocks, ...archivedBlocks],
      [...prompts, ...archivedPrompts],
    ).filter(
      ({ tags, data }) =>
        hasTag(tags, tag) && (activeLibraryId === null || data.libraryId === activeLibraryId),
    )
    if (!tellReadOnly(tagged.map(({ data }) => data))) setDeletion({ tag, tagged })
  }

  return (
    <>
      <SidebarSection title="Tags" storageKey="sidebar-tags-expanded">
        <LineRun lines={tags} lineHeight={NAV_ROW_HEIGHT}>
          {(tag) => (
            <TagRow
              key={tag}
              tag={tag}
              isActive={activeKeys.has(readingKey(tag))}
              onClick={(event) => pickTag(tag, isMac ? event.metaKey : event.ctrlKey)}
              onDelete={() => askToDelete(tag)}
            />
          )}
        </LineRun>
      </SidebarSection>
      <DeleteTagDialog deletion={deletion} onClose={() => setDeletion(null)} />
    </>
  )
}, hasSameTags)

function hasSameTags(last: TagListProps, next: TagListProps): boolean {
  return last.pick === next.pick && last.tags.join('\n') === next.tags.join('\n')
}

interface TagRowProps {
  tag: string
  isActive: boolean
  onClick: (event: MouseEvent) => void
  onDelete: () => void
}

function TagRow({ tag, isActive, onClick, onDelete }: TagRowProps) {
  return (
    <div
      style={{ height: NAV_ROW_HEIGHT }}
      className={cn(
        'group/tag flex items-center rounded-row text-text-2 hover:bg-hover hover:text-text',
        isActive && 'bg-press font-medium text-text hover:bg-press',
      )}
    >
      <button
        type="button"
        title={tag}
        aria-pressed={isActive}
        onClick={onClick}
        className="flex h-full min-w-0 flex-1 items-center gap-2.5 px-2.5"
      >
        <TagDot tag={tag} />
        <span dir="auto" className="truncate">
          {tag}
        </span>
      </button>
      <IconButton
        label={`Delete tag ${tag}`}
        hint="Delete tag"
        size="icon-row"
        onClick={onDelete}
        className="size-6.5 opacity-0 group-hover/tag:opacity-100 focus-visible:opacity-100 pointer-coarse:opacity-100 [&_.lucide]:size-3.5"
      >
        <Trash2 aria-hidden />
      </IconButton>
    </div>
  )
}
