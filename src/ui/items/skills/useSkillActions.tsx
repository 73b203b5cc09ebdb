import { type ReactNode, useRef, useState } from 'react'
import { skillZipFileName } from '../../../shared/skills/zip.ts'
import { askingForOldNames, type RuntimeVariable } from '../../../shared/text/variables.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { downloadFile } from '../../foundation/downloadFile.ts'
import { dropText, keepOffering, useOpener } from '../../foundation/state/droppedText.ts'
import type { DroppedText } from '../../foundation/state/unsavedForms.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useCopied } from '../../foundation/useCopied.ts'
import { useLastShown } from '../../foundation/useLastShown.ts'
import { RuntimeValuesDialog } from '../runtime/RuntimeValuesDialog.tsx'
import type { RuntimeFormResult } from '../runtime/RuntimeValuesForm.tsx'
import { typedNames } from '../runtime/runtimeFields.ts'
import {
  type TypedValues,
  type ValuesOwner,
  valuesKey,
  valuesOwner,
} from '../runtime/valuesOwner.ts'
import {
  type FilledValues,
  runSkillAction,
  SKILL_ACTION_WORDS,
  type SkillActionMode,
  type SkillActionSteps,
} from './runSkillAction.ts'
import { SkillMessageDialog, type SkillMessageRequest } from './SkillMessageDialog.tsx'

interface ValuesRequest {
  mode: SkillActionMode
  owner: ValuesOwner
  runtime: readonly RuntimeVariable[]
  answer: (filled: RuntimeFormResult | null) => void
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

/** `shownId`: the Skill that is open, if one is. */
export function useSkillActions(shownId = ''): SkillActions {
  const [ask, setAsk] = useState<ValuesRequest | null>(null)
  const [message, setMessage] = useState<SkillMessageRequest | null>(null)
  const [busy, setBusy] = useState(false)
  const runningId = useRef<string>(null)
  const typed = useRef<DroppedText>(null)
  const { copied, showCopied } = useCopied()
  const { prompts } = useAppData()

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
          typed.current = filled?.typed ?? null
          resolve(filled)
        }
        const id = runningId.current!
        const name = prompts.find((prompt) => prompt.id === id)?.name ?? 'Skill'
        const owner = { ...valuesOwner('prompt', { id, name }), how: { mode } }
        setAsk({ mode, owner, runtime, answer })
      }),
    showProblems: (title, messages) => showMessage(title, messages, null),
    confirmNotes: (title, confirmLabel, messages) => showMessage(title, messages, confirmLabel),
    writeText: (text) => navigator.clipboard.writeText(text),
    download: downloadSkillZip,
    remember: apiClient.rememberedValues.remember,
  }

  /** `typedBefore`: the names of what was filled in already, and comes back. */
  async function run(mode: SkillActionMode, id: string, typedBefore: readonly string[] = []) {
    if (runningId.current !== null) return
    runningId.current = id
    typed.current = null
    setBusy(true)
    try {
      const resolve: typeof steps.resolve = async (...args) => {
        const resolved = await steps.resolve(...args)
        return resolved && askingForOldNames(resolved, typedBefore)
      }
      const outcome = await runSkillAction(mode, id, { ...steps, resolve })
      if (outcome === 'done') {
        if (mode === 'copy') showCopied()
      } else if (typed.current) {
        // Who says no to its notes may want to fill in what was left empty.
        dropText(typed.current)
      }
    } finally {
      runningId.current = null
      setBusy(false)
    }
  }

  useOpener<TypedValues<{ mode: SkillActionMode }>>(
    valuesKey('prompt', shownId),
    ({ mode = 'copy', fields }) => run(mode, shownId, typedNames(fields)).then(keepOffering),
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
  const submitLabel = lastAsk && SKILL_ACTION_WORDS[lastAsk.mode].submit
  return (
    <>
      {lastAsk && submitLabel && (
        <RuntimeValuesDialog
          round={round}
          open={ask !== null}
          then={`choose ${submitLabel}`}
          owner={lastAsk.owner}
          runtime={lastAsk.runtime}
          submitLabel={submitLabel}
          keepsAsWritten
          onClose={lastAsk.answer}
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
