/*
 * Lists the prompts of the active folder in the shared artifact browser. The filters choose the
 * folder, the list state sorts and filters its entries, and the bulk actions work on the sorted
 * rows. Opening, editing and removing are left to the caller. When nothing matches, a message and
 * a way to all folders are shown, sometimes with a hint about Markdown.
 */
import type { ListedPrompt } from '../../shared/items.ts'
import { dateLabel } from '../foundation/dates.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useAppFilters } from '../foundation/state/useAppFilters.tsx'
import { useFeature } from '../foundation/state/useSettings.tsx'
import { useEntryActions } from '../items/useEntryActions.tsx'
import { ActiveFilterBars } from '../library/ActiveFilterBars.tsx'
import { AllFoldersButton } from '../library/AllFoldersButton.tsx'
import { ArtifactBrowser } from '../library/browser/ArtifactBrowser.tsx'
import {
  type ArtifactListState,
  useArtifactListState,
} from '../library/browser/useArtifactListState.ts'
import type { ArtifactEntry } from '../library/entries/entries.ts'
import type { FirstLists } from '../library/entries/useFirstItems.ts'
import { useFolderEntries } from '../library/entries/useFolderEntries.ts'
import { useBulkFolderActions } from '../library/folders/useBulkFolderActions.ts'
import { UnresolvedVariablesToggle } from '../library/UnresolvedVariablesToggle.tsx'
import { MARKDOWN_EMPTY_HINT, showMarkdownEmptyHint } from './markdownHint.ts'
import { PROMPTS_TABLE } from './promptsTable.ts'

interface PromptListProps {
  /** What there is to see until all prompts have been read. */
  first: FirstLists | null
  /** The prompt in the pane. */
  openId: string | null
  /**
   * The second argument tells whether the row was opened by keyboard; it is passed on from the
   * browser unchanged.
   */
  onOpen: (id: string, byKeyboard: boolean) => void
  onEdit: (prompt: ListedPrompt) => void
  /**
   * Takes a list so that one entry and a whole selection share the same path. onRemoved is
   * optional, and the context menu doesn't pass it.
   */
  onRemove: (entries: readonly ArtifactEntry[], onRemoved?: () => void) => void
}

export function PromptList({ first, openId, onOpen, onEdit, onRemove }: PromptListProps) {
  const { activeFolderId, activeLibraryId, selectFolder } = useAppFilters()
  // PROMPTS_TABLE is spread first, so the values given after it win over any of the same name.
  const list = useArtifactListState({
    ...PROMPTS_TABLE,
    first,
    entries: useFolderEntries(activeFolderId, 'prompt'),
    neverShown: ['type', 'typeCategory', 'usedByCount'],
  })
  // The key is made of library and folder together, so it changes when either does.
  const bulk = useBulkFolderActions(`${activeLibraryId} ${activeFolderId}`)
  // The entry type covers more than prompts. The check on kind narrows it, and an entry of another
  // kind is ignored. Both the context menu and a double click use this.
  const edit = (entry: ArtifactEntry) => entry.kind === 'prompt' && onEdit(entry.data)
  const { contextMenuActions, usedByButton, dialogs } = useEntryActions({
    bulk,
    onEdit: edit,
    // Wraps the single entry in a list, as onRemove expects.
    onRemove: (entry) => onRemove([entry]),
    withSets: true,
  })

  // Without an open prompt, isPaneActive is left undefined instead of being a test that fails for
  // each row.
  return (
    <>
      <ArtifactBrowser
        list={list}
        selection={bulk.listSelection(list.sortedRows, onRemove)}
        contextMenuActions={contextMenuActions}
        rowActions={[usedByButton]}
        onRowClick={({ id }, byKeyboard) => onOpen(id, byKeyboard)}
        onRowDoubleClick={edit}
        onLocationClick={selectFolder}
        shownFolderId={activeFolderId}
        isPaneActive={openId === null ? undefined : ({ id }) => id === openId}
        renderBody={(entry) => <TileText entry={entry} />}
        toolbarExtraContent={<UnresolvedVariablesToggle scope="prompts" />}
        aboveToolbarSlot={<ActiveFilterBars />}
        emptyState={<NothingFound list={list} />}
      />
      {dialogs}
    </>
  )
}

/**
 * The body of one entry: up to two lines of description, then the date it was created.
 */
function TileText({ entry: { data, createdAt } }: { entry: ArtifactEntry }) {
  // Not each kind of entry data has a description, hence the test with "in". A missing or empty
  // one leaves out the paragraph.
  const description = 'description' in data && data.description
  return (
    <div className="text-small text-text-2">
      {description && (
        <p dir="auto" className="line-clamp-2">
          {description}
        </p>
      )}
      <p className="text-caption text-text-3">{dateLabel(createdAt)}</p>
    </div>
  )
}

function NothingFound({ list }: { list: ArtifactListState }) {
  const { prompts } = useAppData()
  const hasMarkdownEditor = useFeature('markdownEditor')
  // The hint depends on what was searched for: the query and the kinds the list is filtered to,
  // checked against all prompts and not just this folder's.
  const search = { query: list.query, kinds: list.columnFilters.get('kind') }
  return (
    <>
      <p>No prompts match your filter.</p>
      {hasMarkdownEditor && showMarkdownEmptyHint(prompts, search) && <p>{MARKDOWN_EMPTY_HINT}</p>}
      <AllFoldersButton />
    </>
  )
}
