import { FileText } from 'lucide-react'
import type { ListedPrompt } from '../../shared/items.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { EmptyState } from '../foundation/controls/EmptyState.tsx'
import { ScreenHeader } from '../foundation/controls/ScreenHeader.tsx'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { useScreenGuard, useScreenHandle, useScreenRequest } from '../foundation/state/useScreen.ts'
import { ListWithPane } from '../items/ListWithPane.tsx'
import { useOpenItem } from '../items/useOpenItem.ts'
import { useFirstRows } from '../library/browser/useFirstRows.ts'
import { promptToEntry } from '../library/entries/entries.ts'
import { kindIdOf } from '../library/entries/promptKinds.ts'
import { useRemoveInScreen } from '../library/removing/useRemoveInScreen.ts'
import { useDetailPaneState } from '../library/useDetailPaneState.ts'
import { NewPromptMenu } from './NewPromptMenu.tsx'
import { PromptDetailPane } from './PromptDetailPane.tsx'
import { PromptList } from './PromptList.tsx'
import { PROMPTS_TABLE } from './promptsTable.ts'
import { useSkillImport } from './skillImport/useSkillImport.tsx'

/** Every kind of prompt, beside the one that is open. */
export function PromptsScreen() {
  const { prompts, loading, reloadPrompts } = useAppData()
  const first = useFirstRows('prompt', PROMPTS_TABLE)
  const { openPromptForEdit, goToScreen } = useNavigation()
  const guardPane = useScreenGuard()
  const pane = useDetailPaneState(useScreenRequest('prompts'))
  const promptOf = (promptId: string | null) => prompts.find(({ id }) => id === promptId)
  // Filters may hide it from the list; it stays open.
  const openPrompt = useOpenItem(prompts, pane.selectedId)
  const { remove, removeDialog } = useRemoveInScreen(pane, (id) => {
    const prompt = promptOf(id)
    return prompt && promptToEntry(prompt)
  })
  const skillImport = useSkillImport(async (id) => {
    await reloadPrompts().catch(() => {}) // the Skill is there all the same
    pane.select(id)
  })
  useScreenHandle({ createNew: pane.startCreate })

  function edit(prompt: ListedPrompt) {
    if (kindIdOf(prompt) === 'static') pane.openForEdit(prompt.id)
    else guardPane(() => openPromptForEdit(prompt))
  }

  function list() {
    if (loading && !first) return <p className="px-5 pt-3 text-text-3">Loading prompts…</p>
    if (!first && prompts.length === 0) {
      return (
        <EmptyState
          icon={<FileText aria-hidden />}
          title="No prompts yet"
          action={
            <div className="flex flex-wrap justify-center gap-2">
              <Button
                size="sm"
                onClick={() => guardPane(() => goToScreen('canvas', { create: 'prompt' }))}
              >
                Build a prompt
              </Button>
              <Button variant="outline" size="sm" onClick={pane.startCreate}>
                Write a prompt
              </Button>
            </div>
          }
        >
          Build a prompt from reusable blocks, or write one directly here.
        </EmptyState>
      )
    }
    return (
      <PromptList
        first={first}
        openId={pane.selectedId}
        onOpen={pane.select}
        onEdit={edit}
        onRemove={remove}
      />
    )
  }

  return (
    <>
      <ScreenHeader title="Prompts" line="Saved prompts, composed from blocks or written free-form">
        <NewPromptMenu
          onWrite={pane.startCreate}
          onImport={skillImport.start}
          isImporting={skillImport.busy}
        />
      </ScreenHeader>
      <ListWithPane
        name="prompts-panes"
        entityType="prompt"
        item={openPrompt}
        list={list()}
        pane={
          <PromptDetailPane
            key={pane.paneKey}
            prompt={openPrompt}
            openId={pane.selectedId}
            initialMode={pane.initialMode}
            creating={pane.creating}
            onClose={pane.clearPane}
            onCreated={({ id }) => pane.handleCreated(id)}
          />
        }
      />
      {removeDialog}
      {skillImport.element}
    </>
  )
}
