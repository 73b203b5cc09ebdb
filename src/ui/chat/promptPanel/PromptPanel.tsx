import { Sparkles } from 'lucide-react'
import { useMemo, useState } from 'react'
import { Button } from '../../foundation/controls/Button.tsx'
import { Message } from '../../foundation/controls/Message.tsx'
import { useOpener } from '../../foundation/state/droppedText.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useNavigation } from '../../foundation/state/useNavigation.tsx'
import type { ArtifactEntry } from '../../library/entries/entries.ts'
import { useEntrySearch } from '../../library/entries/useEntrySearch.ts'
import { useFolderEntries } from '../../library/entries/useFolderEntries.ts'
import { EntryList } from './EntryList.tsx'
import { PanelHeader } from './PanelHeader.tsx'
import { createPanelSort, foldersOf, matchesFilter } from './panelChoices.ts'
import { EntryPreview } from './preview/EntryPreview.tsx'
import type { RunAction, RunRequest } from './preview/useEntryRun.ts'
import { type PanelChoices, usePanelChoices } from './usePanelChoices.ts'

interface PromptPanelProps {
  /** Null: a prompt can only be copied. */
  action: RunAction | null
}

/** The person's prompts and blocks beside the chat, to be run in it. */
export function PromptPanel(props: PromptPanelProps) {
  const { loading } = useAppData()
  // Only with the folders there can the one be shown that was chosen last.
  return loading ? <Message kind="loading">Loading…</Message> : <LoadedPanel {...props} />
}

function LoadedPanel({ action }: PromptPanelProps) {
  const { goToScreen, openItem } = useNavigation()
  const entries = useFolderEntries(null)
  const choices = usePanelChoices()
  const [query, setQuery] = useState('')
  const [selectedKey, setSelectedKey] = useState<string | null>(null)
  const listed = useListedEntries(entries, query, choices)
  // Drawn again with each piece of a reply: that costs nothing while none is selected.
  const selected = selectedKey ? entries.find(({ key }) => key === selectedKey) : undefined
  // What the filters took away isn't shown any longer; a search only looks elsewhere.
  const isOut = (entry: ArtifactEntry) =>
    query === '' ? !listed.includes(entry) : !matchesFilter(entry, choices.filter)
  const shown = selected && !isOut(selected) ? selected : null
  if (selected && !shown) setSelectedKey(null)
  // Whoever looks at another one while they fill in values finds them as they were.
  const [asking, setAsking] = useState<readonly string[]>([])
  const previews = entries.filter((entry) => entry === shown || asking.includes(entry.key))
  function show(entry: ArtifactEntry) {
    if (isOut(entry)) {
      choices.changeScope(null)
      choices.changeFilter(null)
    }
    setSelectedKey(entry.key)
  }
  useOpener<RunRequest>('chat', ({ kind, id }) => {
    const entry = entries.find((it) => it.kind === kind && it.id === id)
    if (entry) show(entry)
    else openItem(kind, id) // says what became of it
  })
  const open = ({ kind, id }: ArtifactEntry) => openItem(kind, id)

  if (entries.length === 0) {
    return (
      <div className="flex flex-col items-start gap-3 p-4 text-text-3">
        <p>
          You don't have any prompts or blocks yet. Make one on the Prompts screen and it shows
          here.
        </p>
        <Button variant="outline" size="sm" onClick={() => goToScreen('prompts')}>
          Go to Prompts
        </Button>
      </div>
    )
  }
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <PanelHeader query={query} onSearch={setQuery} found={listed.length} choices={choices} />
      <div className="min-h-0 flex-2">
        <EntryList
          entries={listed}
          selectedKey={selectedKey}
          onSelect={setSelectedKey}
          onOpen={open}
          showsMarks={choices.showsMarks}
        />
      </div>
      <div className="min-h-0 flex-3 scrolls-4 border-t">
        {previews.map((entry) => (
          <EntryPreview
            key={entry.key}
            entry={entry}
            hidden={entry !== shown}
            onWanted={() => show(entry)}
            onAsk={setAsking}
            action={action}
            onOpen={open}
          />
        ))}
        {!shown && (
          <p className="flex h-full flex-col items-center justify-center gap-2 py-4 text-center text-balance text-text-3">
            <Sparkles aria-hidden className="size-5" />
            Select a prompt or block above to preview it.
          </p>
        )}
      </div>
    </div>
  )
}

function useListedEntries(
  entries: readonly ArtifactEntry[],
  query: string,
  { filter, scope, sort, direction }: PanelChoices,
): readonly ArtifactEntry[] {
  const { folders } = useAppData()
  const matches = useEntrySearch(entries, query !== '')
  const sortEntries = useMemo(() => createPanelSort(sort, direction), [sort, direction])
  const sorted = useMemo(() => sortEntries(entries), [sortEntries, entries])
  return useMemo(() => {
    // Whoever searches looks in every folder.
    const inScope = query === '' ? foldersOf(scope, folders) : null
    return sorted.filter(
      (entry) =>
        matchesFilter(entry, filter) &&
        (!inScope || (entry.folderId !== null && inScope.has(entry.folderId))) &&
        matches(entry, query),
    )
  }, [sorted, filter, scope, folders, query, matches])
}
