/** What the lists of the library, their menus, panes and dialogs agree on. */
import type { ReactElement } from 'react'
import type { Icon } from '../foundation/Icon.ts'
import type { ArtifactEntry } from './entries/entries.ts'

/** One entry of a right-click menu; what doesn't apply is left out, never disabled. */
export type MenuAction = {
  /** Unique in its menu. */
  label: string
  icon: Icon
  separatorBefore?: boolean
} & (
  | { onSelect: () => void; destructive?: boolean }
  /** A row of stars instead of a command. */
  | { rating: { value: number | null; onChange: (rating: number | null) => void } }
)

/** An icon button on each row or tile that it applies to. */
export interface RowAction {
  /** Unique in its list. */
  label: string
  icon: Icon
  onSelect: (entry: ArtifactEntry) => void
  isVisible?: (entry: ArtifactEntry) => boolean
  /** A label of this entry's own, such as a count; it is also shown as tooltip. */
  labelFor?: (entry: ArtifactEntry) => string
}

/** A button of the bar that shows while something is selected. */
export interface BulkAction {
  label: string
  icon: Icon
  onSelect: () => void
  disabled?: boolean
  title?: string
  /** The "Delete" shortcut does it, too. */
  isDelete?: true
}

/** What a screen hands to its list, so that items can be selected. */
export interface ListSelection {
  isSelected: (entry: ArtifactEntry) => boolean
  onToggle: (entry: ArtifactEntry) => void
  onClear: () => void
  /** The whole filtered list, on every page. */
  onSelectAll: () => void
  allSelected: boolean
  someSelected: boolean
  /** Folders count too, where the screen lists them. */
  totalCount: number
  bulkActions: BulkAction[]
}

export interface TileGroup {
  key: string
  label: string
  entries: ArtifactEntry[]
}

/**
 * What stands before the entries on every page, such as folders; the pager doesn't count it.
 * Only what is in sight is drawn.
 */
export interface LeadingItems {
  count: number
  /** A `TableRow`, with a `key`. */
  rowAt: (index: number) => ReactElement
  /** A tile, with a `key`; its height is given. */
  tileAt: (index: number) => ReactElement
}

/**
 * Puts something around a row or tile, such as a drag source. The result must pass what it is
 * given (a reference and event handlers) on to the element it got.
 */
export type EntryContainer = (entry: ArtifactEntry, view: ReactElement) => ReactElement

/** What a screen asks to be archived or deleted. */
export interface RemoveRequest {
  /** The name of the only item. */
  itemName?: string
  itemKind?: 'block' | 'prompt' | 'item'
  /** 1 when not given. */
  count?: number
  /** Names of the dynamic prompts that use the blocks. */
  usedByPrompts?: string[]
  /** Names of the prompt sets that use the prompts. */
  usedBySets?: string[]
  /** Names of the Skills that carry the documents. */
  usedBySkills?: string[]
  /** As `teamLibraryNameFor` gives it. */
  teamLibraryName?: string | null
  /** How many of the items are there, if not all. */
  teamCount?: number
  onArchive: () => Promise<void>
  onDelete: () => Promise<void>
}
