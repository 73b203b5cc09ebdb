import { Plus, Variable as VariableIcon } from 'lucide-react'
import { useEffect, useEffectEvent, useMemo, useState } from 'react'
import type { LibraryVariable } from '../../shared/schemas/variables.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { EmptyState } from '../foundation/controls/EmptyState.tsx'
import { ScreenHeader } from '../foundation/controls/ScreenHeader.tsx'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useScreenGuard, useScreenHandle, useScreenRequest } from '../foundation/state/useScreen.ts'
import { useTellReadOnly } from '../foundation/state/useTellReadOnly.ts'
import { useAnswer } from '../foundation/useAnswer.ts'
import { useLastShown } from '../foundation/useLastShown.ts'
import { useOpenItem } from '../items/useOpenItem.ts'
import { ListAndPaneGroup } from '../library/DetailPane.tsx'
import { returnToList } from '../library/paneFocus.ts'
import { useDetailPaneState } from '../library/useDetailPaneState.ts'
import { DeleteVariable } from './DeleteVariable.tsx'
import { UnresolvedBanner } from './UnresolvedBanner.tsx'
import { VariableDetailPane } from './VariableDetailPane.tsx'
import { VariablesTable } from './VariablesTable.tsx'
import { VariableUsedByDialog } from './VariableUsedByDialog.tsx'

/** The variables of the libraries beside the one that is open. */
export function VariablesScreen() {
  const { variables, loading } = useAppData()
  const pane = useDetailPaneState(useScreenRequest('variables'))
  const openVariable = useOpenItem(variables, pane.selectedId)
  const [inUse, setInUse] = useState<LibraryVariable | null>(null)
  const [deleted, setDeleted] = useState<LibraryVariable | null>(null)
  const guardPane = useScreenGuard()
  const tellReadOnly = useTellReadOnly()
  const useCounts = useUseCounts()
  useFreshList()
  useScreenHandle({ createNew: pane.startCreate })

  function handleDelete(variable: LibraryVariable) {
    if (tellReadOnly([variable])) return
    const ask = () => setDeleted(variable)
    // What is being written in it would go along.
    if (variable.id === pane.selectedId) guardPane(ask)
    else ask()
  }

  function list() {
    if (loading) return <p className="px-5 pt-3 text-text-3">Loading variables…</p>
    if (variables.length === 0) {
      return (
        <EmptyState
          icon={<VariableIcon aria-hidden />}
          title="No variables yet"
          action={
            <Button size="sm" onClick={pane.startCreate}>
              <Plus aria-hidden />
              New variable
            </Button>
          }
        >
          Create a variable to reuse a value across your blocks and prompts.
        </EmptyState>
      )
    }
    return (
      <VariablesTable
        variables={variables}
        useCounts={useCounts}
        openId={pane.selectedId}
        onOpen={pane.select}
        onShowUses={setInUse}
        onDelete={handleDelete}
      />
    )
  }

  return (
    <>
      <ScreenHeader
        title="Variables"
        line={
          <>
            Reusable named values — reference one as <code>{'{{name}}'}</code> in any block or
            prompt
          </>
        }
      >
        <Button variant="outline" size="sm" onClick={pane.startCreate}>
          <Plus aria-hidden />
          New variable
        </Button>
      </ScreenHeader>
      <UnresolvedBanner />
      <ListAndPaneGroup
        name="variables-panes"
        firstWidth="35%"
        maxList="75%"
        list={list()}
        pane={
          <VariableDetailPane
            key={pane.paneKey}
            openId={pane.selectedId}
            variable={openVariable}
            creating={pane.creating}
            start={pane.start}
            onClose={() => {
              returnToList()
              pane.clearPane()
            }}
            onCreated={({ id }) => pane.handleCreated(id)}
          />
        }
      />
      <VariableUsedByDialog variable={inUse} onClose={() => setInUse(null)} />
      <DeleteVariable
        variable={deleted}
        onClose={() => setDeleted(null)}
        onDeleted={({ id }) => id === pane.selectedId && pane.clearPane()}
      />
    </>
  )
}

/** How many items use each variable. The last answer stays until the next is there. */
function useUseCounts(): ReadonlyMap<string, number> {
  const { variables, blocks, prompts } = useAppData()
  const { answer } = useAnswer(apiClient.variables.getAll, [variables, blocks, prompts])
  const { shown } = useLastShown(answer ?? null)
  return useMemo(() => new Map(shown?.map(({ id, usedBy }) => [id, usedBy.length])), [shown])
}

/** Another window or an AI app may have changed the variables since the list was read. */
function useFreshList() {
  const { reloadVariables } = useAppData()
  const reload = useEffectEvent(() => reloadVariables().catch(() => {}))
  useEffect(() => {
    reload()
  }, [])
}
