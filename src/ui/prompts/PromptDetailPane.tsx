import { useState } from 'react'
import type { ListedPrompt, Prompt } from '../../shared/items.ts'
import type { OpenRequest } from '../foundation/state/screens.ts'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { useScreenGuard } from '../foundation/state/useScreen.ts'
import { useLastShown } from '../foundation/useLastShown.ts'
import { MissingItem } from '../items/MissingItem.tsx'
import { DetailPane, EmptyDetailPane } from '../library/DetailPane.tsx'
import { isSkill, kindIdOf } from '../library/entries/promptKinds.ts'
import { returnToList } from '../library/paneFocus.ts'
import { DocumentBody } from './DocumentBody.tsx'
import { PromptBody } from './PromptBody.tsx'
import { PromptCreateForm } from './PromptCreateForm.tsx'
import { PromptEditForm } from './PromptEditForm.tsx'
import { SkillBody } from './SkillBody.tsx'

interface PromptDetailPaneProps {
  /** Null while none is open, or the open one isn't in the list. */
  prompt: ListedPrompt | null
  openId: string | null
  initialMode: OpenRequest['mode']
  /** Shows the form for a new static prompt. */
  creating: boolean
  onClose: () => void
  onCreated: (prompt: Prompt) => void
}

/** One prompt of any kind, to read, or a static one to edit. */
export function PromptDetailPane({
  prompt,
  openId,
  initialMode,
  creating,
  onClose,
  onCreated,
}: PromptDetailPaneProps) {
  const guardPane = useScreenGuard()
  const { openPromptForEdit } = useNavigation()
  const [editing, setEditing] = useState(initialMode === 'edit' && !prompt?.unreadable)
  const { shown: lastPrompt } = useLastShown(prompt)
  // Another computer may take a prompt away while it is edited here: the edits stay.
  const shown = prompt ?? (editing ? lastPrompt : null)

  function close() {
    guardPane(() => {
      returnToList()
      onClose()
    })
  }
  function content() {
    if (!shown) return <PromptCreateForm onCreated={onCreated} onCancelled={close} />
    // Also when it has been made a Skill meanwhile.
    if (editing) return <PromptEditForm prompt={shown} onDone={() => setEditing(false)} />
    const Body = isSkill(shown)
      ? SkillBody
      : shown.format === 'markdown'
        ? DocumentBody
        : PromptBody
    const edit = () => (kindIdOf(shown) === 'static' ? setEditing(true) : openPromptForEdit(shown))
    return <Body prompt={shown} onEdit={() => guardPane(edit)} onClose={close} />
  }

  if (!shown && !creating) {
    // What was here and has left the list needs no explanation.
    if (openId && !lastPrompt) return <MissingItem kind="prompt" id={openId} onClose={close} />
    return <EmptyDetailPane>Select a prompt to view it here.</EmptyDetailPane>
  }
  return (
    <DetailPane key={String(editing)} label={shown?.name ?? 'New prompt'}>
      {content()}
    </DetailPane>
  )
}
