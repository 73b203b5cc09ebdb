import { type ComponentType, useState } from 'react'
import type { ListedPrompt, Prompt } from '../../shared/items.ts'
import { textComingBack } from '../foundation/state/droppedText.ts'
import type { OpenRequest } from '../foundation/state/screens.ts'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { useIsWriting, useScreenGuard } from '../foundation/state/useScreen.ts'
import { MissingItem } from '../items/MissingItem.tsx'
import { useEditMode } from '../items/useEditMode.ts'
import { DetailPane, EmptyDetailPane } from '../library/DetailPane.tsx'
import { isSkill, kindIdOf } from '../library/entries/promptKinds.ts'
import { returnToList } from '../library/paneFocus.ts'
import { DocumentBody } from './DocumentBody.tsx'
import { PromptBody, type PromptViewProps } from './PromptBody.tsx'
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
  const isWriting = useIsWriting()
  const [editing, setEditing] = useEditMode(
    initialMode === 'edit' && !prompt?.unreadable,
    prompt !== null && (isWriting || textComingBack() !== null || prompt.saveMode === 'static'),
  )
  const Body = useBody(prompt, isWriting)

  function close() {
    guardPane(() => {
      returnToList()
      onClose()
    })
  }
  function content() {
    if (!prompt) return <PromptCreateForm onCreated={onCreated} onCancelled={close} />
    // Also when it has been made a Skill meanwhile.
    if (editing) return <PromptEditForm prompt={prompt} onDone={() => setEditing(false)} />
    const edit = () =>
      kindIdOf(prompt) === 'static' ? setEditing(true) : openPromptForEdit(prompt)
    return <Body prompt={prompt} onEdit={() => guardPane(edit)} onClose={close} />
  }

  if (!prompt && !creating) {
    if (openId) return <MissingItem kind="prompt" id={openId} onClose={close} />
    return <EmptyDetailPane>Select a prompt to view it here.</EmptyDetailPane>
  }
  return (
    <DetailPane key={String(editing)} label={prompt?.name ?? 'New prompt'}>
      {content()}
    </DetailPane>
  )
}

/**
 * What a prompt of this kind is read in. Others may make it a Skill: what is being written about it
 * stays.
 */
function useBody(prompt: Prompt | null, isWriting: boolean): ComponentType<PromptViewProps> {
  const body = bodyOf(prompt)
  const [shown, setShown] = useState(() => body)
  if (isWriting) return shown
  if (shown !== body) setShown(() => body)
  return body
}

function bodyOf(prompt: Prompt | null) {
  if (prompt && isSkill(prompt)) return SkillBody
  return prompt?.format === 'markdown' ? DocumentBody : PromptBody
}
