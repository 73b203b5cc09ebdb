import { type ReactNode, useRef, useState } from 'react'
import { skillZipFileName } from '../../../shared/skills/zip.ts'
import type { RuntimeVariable } from '../../../shared/text/variables.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { downloadFile } from '../../foundation/downloadFile.ts'
import { keepOffering, useOpener } from '../../foundation/state/droppedText.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useCopied } from '../../foundation/useCopied.ts'
import { useLastShown } from '../../foundation/useLastShown.ts'
import { RuntimeValuesDialog } from '../runtime/RuntimeValuesDialog.tsx'
import type { RuntimeFormResult } from '../runtime/RuntimeValuesForm.tsx'
import type { RuntimeFields } from '../runtime/runtimeFields.ts'
import {
  dropValues,
  type TypedValues,
  type ValuesOwner,
  valuesOwner,
} from '../runtime/useReturningValues.ts'
import {
  type FilledValues,
  runSkillAction,
  SKILL_ACTION_WORDS,
  type SkillActionMode,
  type SkillActionSteps,
} from './runSkillAction.ts'
import { SkillMessageDialog, type SkillMessageRequest } from './SkillMessageDialog.tsx'

interface Action {
  mode: SkillActionMode
  /** That of the Skill. */
  id: string
}

interface ValuesRequest {
  action: Action
  owner: ValuesOwner
  runtime: readonly RuntimeVariable[]
  answer: (filled: RuntimeFormResult | null) => void
}

/** Whatever offers these actions on the screen takes typed values back; where nothing does, the Skill is opened. */
const OPENER = 'values of a Skill'

export function skillValuesOwner(skill: { id: string; name: string }): ValuesOwner {
  return { ...valuesOwner('prompt', skill), opener: OPENER }
}

export interface SkillActions {
  /** One of them is running. */
  busy: boolean
  copied: boolean
  /** Both take the Skill as it is stored. */
  copy: (id: string) => Promise<void>
  download: (id: string) => Promise<void>
  /** For the host to place among its views. */
  dialogs: ReactNode
}

export function useSkillActions(): SkillActions {
  const [ask, setAsk] = useState<ValuesRequest | null>(null)
  const [message, setMessage] = useState<SkillMessageRequest | null>(null)
  const [busy, setBusy] = useState(false)
  const runningId = useRef<string>(null)
  const typed = useRef<RuntimeFields>(null)
  const { copied, showCopied } = useCopied()
  const { prompts } = useAppData()
  const ownerOf = (id: string): ValuesOwner => {
    const name = prompts.find((prompt) => prompt.id === id)?.name ?? 'Skill'
    return skillValuesOwner({ id, name })
  }

  const showMessage = (title: string, messages: readonly string[], confirmLabel: string | null) =>
    new Promise<boolean>((resolve) => {
      const answer = (goesOn: boolean) => {
        setMessage(null)
        resolve(goesOn)
      }
      setMessage({ title, messages, confirmLabel, answer })
    })
  const steps: SkillActionSteps = {
    resolve: apiClient.prompts.resolve,
    askValues: (mode, runtime) =>
      new Promise((resolve) => {
        const answer = (filled: RuntimeFormResult | null) => {
          setAsk(null)
          typed.current = filled?.fields ?? null
          resolve(filled)
        }
        const id = runningId.current!
        setAsk({ action: { mode, id }, owner: ownerOf(id), runtime, answer })
      }),
    showProblems: (title, messages) => showMessage(title, messages, null),
    confirmNotes: (title, confirmLabel, messages) => showMessage(title, messages, confirmLabel),
    writeText: (text) => navigator.clipboard.writeText(text),
    download: downloadSkillZip,
    remember: apiClient.rememberedValues.remember,
  }

  async function run(mode: SkillActionMode, id: string) {
    if (runningId.current !== null) return
    runningId.current = id
    typed.current = null
    setBusy(true)
    try {
      const outcome = await runSkillAction(mode, id, steps)
      // Who says no to its notes may want to fill in what was left empty.
      if (outcome !== 'done') dropValues(ownerOf(id), typed.current, { mode, id })
      else if (mode === 'copy') showCopied()
    } finally {
      runningId.current = null
      setBusy(false)
    }
  }

  useOpener<TypedValues<Action>>(OPENER, ({ again: { mode, id } }) =>
    run(mode, id).then(keepOffering),
  )

  return {
    busy,
    copied,
    copy: (id) => run('copy', id),
    download: (id) => run('download', id),
    dialogs: <SkillDialogs ask={ask} message={message} />,
  }
}

interface SkillDialogsProps {
  ask: ValuesRequest | null
  message: SkillMessageRequest | null
}

function SkillDialogs({ ask, message }: SkillDialogsProps) {
  const { shown: lastAsk, round } = useLastShown(ask)
  const { shown: lastMessage } = useLastShown(message)
  const submitLabel = lastAsk && SKILL_ACTION_WORDS[lastAsk.action.mode].submit
  return (
    <>
      {lastAsk && submitLabel && (
        <RuntimeValuesDialog
          round={round}
          open={ask !== null}
          then={`choose ${submitLabel}`}
          owner={lastAsk.owner}
          again={lastAsk.action}
          runtime={lastAsk.runtime}
          submitLabel={submitLabel}
          keepsAsWritten
          onCopy={async (filled) => lastAsk.answer(filled)}
          onCancel={() => lastAsk.answer(null)}
        />
      )}
      {lastMessage && <SkillMessageDialog open={message !== null} {...lastMessage} />}
    </>
  )
}

async function downloadSkillZip(id: string, folderName: string, values?: FilledValues['values']) {
  const bytes = await apiClient.skills.zip(id, values)
  const file = new Blob([bytes as Uint8Array<ArrayBuffer>], { type: 'application/zip' })
  downloadFile(skillZipFileName(folderName), file)
}
