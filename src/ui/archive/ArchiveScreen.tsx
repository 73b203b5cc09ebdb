import { ScreenHeader } from '../foundation/controls/ScreenHeader.tsx'
import { Segments } from '../foundation/controls/Segments.tsx'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useKeptState } from '../foundation/state/useKept.ts'
import { useScreenRequest } from '../foundation/state/useScreen.ts'
import { useAnswer } from '../foundation/useAnswer.ts'
import { ArchivedView } from './ArchivedView.tsx'
import { RecentlyDeletedView } from './RecentlyDeletedView.tsx'
import { Loading } from './TabFrame.tsx'
import { useArchivedList } from './useArchivedList.ts'

const TABS = [
  { value: 'archived', label: 'Archived' },
  { value: 'deleted', label: 'Recently deleted' },
] as const
type Tab = (typeof TABS)[number]['value']

/** Where archived and deleted blocks and prompts come back. */
export function ArchiveScreen() {
  const { loading, reloadArchived } = useAppData()
  const request = useScreenRequest('archive')
  const [tab, setTab] = useKeptState<Tab>('tab', () => request?.tab ?? 'archived')
  /** One search text for both tabs. */
  const [filter, setFilter] = useKeptState('search', () => request?.search ?? '')
  const firstReload = useAnswer(reloadArchived, [])
  const list = useArchivedList(filter)

  function content() {
    if (loading) return <Loading />
    if (tab === 'deleted') return <RecentlyDeletedView filter={filter} onFilterChange={setFilter} />
    return (
      <ArchivedView
        list={list}
        filter={filter}
        onFilterChange={setFilter}
        loading={firstReload.loading}
        loadProblem={firstReload.problem}
      />
    )
  }

  return (
    <>
      <ScreenHeader
        title="Archive"
        line="Archived and recently deleted blocks and prompts, ready to bring back"
      />
      <div className="px-5 pt-3">
        <Segments label="Show" segments={TABS} value={tab} onChange={setTab} />
      </div>
      {content()}
    </>
  )
}
