import { X } from 'lucide-react'
import { useId, useState } from 'react'
import {
  historyEntryLabel,
  hostLabel,
  MAX_WEB_HISTORY_QUERY_LENGTH,
  WEB_HISTORY_OFF,
  type WebHistoryEntry,
} from '../../../../shared/web/webTabs.ts'
import { Button } from '../../../foundation/controls/Button.tsx'
import { IconButton } from '../../../foundation/controls/IconButton.tsx'
import { Message } from '../../../foundation/controls/Message.tsx'
import { QuestionDialog } from '../../../foundation/controls/QuestionDialog.tsx'
import { SearchInput } from '../../../foundation/controls/SearchInput.tsx'
import { useSettings } from '../../../foundation/state/useSettings.tsx'
import { QUIET } from '../../../foundation/table/quiet.ts'
import { WebPageRow } from '../../../web/WebPageRow.tsx'
import { groupByDay } from './groupByDay.ts'
import { useWebHistory } from './useWebHistory.ts'

interface WebHistoryListProps {
  /** Whether its tab is in front: the others read nothing. */
  isActive: boolean
  onOpen: (url: string) => void
}

export function WebHistoryList(props: WebHistoryListProps) {
  const { webHistoryDays } = useSettings().settings
  return (
    <section aria-label="History" className="mt-8">
      {webHistoryDays === WEB_HISTORY_OFF ? (
        <>
          <h2 className="font-semibold">History</h2>
          <p className="text-text-3">
            History is off, so pages you open aren't kept. You can turn it on in Settings, under
            Chat.
          </p>
        </>
      ) : (
        <KeptHistory {...props} />
      )}
    </section>
  )
}

function KeptHistory({ isActive, onOpen }: WebHistoryListProps) {
  const [typed, setTyped] = useState('')
  const query = typed.trim()
  const { page, problem, readMore, remove, removeAll } = useWebHistory(query, isActive)
  const [isAsking, setAsking] = useState(false)
  const [isClearing, setClearing] = useState(false)
  const id = useId()
  const isEmpty = page !== null && page.entries.length === 0

  async function clear() {
    setClearing(true)
    await removeAll()
    setClearing(false)
    setAsking(false)
  }

  return (
    <>
      <div className="mb-1.5 flex items-center justify-between gap-2">
        <h2 className="font-semibold">History</h2>
        <Button
          variant="ghost"
          size="row"
          className="-mr-2"
          disabled={(isEmpty || !page) && typed === ''}
          onClick={() => setAsking(true)}
        >
          Clear history
        </Button>
      </div>
      <SearchInput
        value={typed}
        onChange={setTyped}
        aria-label="Search history"
        aria-describedby={`${id}-note`}
        placeholder="Search history"
        maxLength={MAX_WEB_HISTORY_QUERY_LENGTH}
        autoComplete="off"
        spellCheck={false}
      />
      <p id={`${id}-note`} className="mt-1.5 text-caption text-text-3">
        Finds pages by their title or address.
      </p>
      {problem && (
        <Message kind="problem" className="mt-3">
          {problem}
        </Message>
      )}
      {isEmpty && !problem && (
        <p className="mt-4 text-text-3">
          {query ? 'No pages match your search.' : 'Pages you open in web tabs show here.'}
        </p>
      )}
      {groupByDay(page?.entries ?? []).map(({ label, entries }) => (
        <div key={label} className="mt-4">
          <h3 className="mb-1 text-caption font-medium text-text-3">{label}</h3>
          <ul aria-label={label} className="-mx-2">
            {entries.map((entry) => (
              <li key={entry.id}>
                <HistoryRow entry={entry} onOpen={onOpen} onRemove={() => remove(entry.id)} />
              </li>
            ))}
          </ul>
        </div>
      ))}
      {page?.hasMore && (
        <Button variant="outline" size="sm" className="mt-4" onClick={readMore}>
          Show more
        </Button>
      )}
      <QuestionDialog
        open={isAsking}
        title="Clear history?"
        onCancel={() => isClearing || setAsking(false)}
        confirmLabel="Clear history"
        onConfirm={clear}
        busy={isClearing}
      >
        Every page in your browsing history is removed from this computer. You stay signed in to
        your sites, and your bookmarks aren't affected.
      </QuestionDialog>
    </>
  )
}

const timeFormatter = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' })

interface HistoryRowProps {
  entry: WebHistoryEntry
  onOpen: (url: string) => void
  onRemove: () => void
}

function HistoryRow({ entry, onOpen, onRemove }: HistoryRowProps) {
  const label = historyEntryLabel(entry)
  const time = timeFormatter.format(new Date(entry.visitedAt))
  return (
    <WebPageRow
      title={label}
      line={`${hostLabel(entry.url)} · ${time}`}
      url={entry.url}
      onOpen={onOpen}
    >
      <IconButton
        label={`Remove ${label} from history`}
        hint="Remove from history"
        size="icon-row"
        className={QUIET}
        onClick={onRemove}
      >
        <X aria-hidden />
      </IconButton>
    </WebPageRow>
  )
}
