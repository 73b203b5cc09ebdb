import { useState } from 'react'
import { problemSentence } from '../../foundation/api/problemSentence.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { QuestionDialog } from '../../foundation/controls/QuestionDialog.tsx'
import type { SettingId } from '../../foundation/settings/panes.ts'
import { type RowMessage, RowStatus } from '../../foundation/settings/RowStatus.tsx'
import { SettingRow } from '../../foundation/settings/SettingRow.tsx'

interface ConfirmedActionRowProps {
  id: SettingId
  label: string
  question: string
  text: string
  /** Gives what came of it, in a sentence. */
  run: () => Promise<string>
  /** What to say when it fails and the back end has no sentence of its own. */
  otherwise: string
}

/** A row whose button does something that can't be taken back. */
export function ConfirmedActionRow(props: ConfirmedActionRowProps) {
  const { id, label, question, text, run, otherwise } = props
  const [isAsking, setAsking] = useState(false)
  const [isRunning, setRunning] = useState(false)
  const [message, setMessage] = useState<RowMessage | null>(null)

  async function confirm() {
    setRunning(true)
    try {
      setMessage({ kind: 'ok', text: await run() })
    } catch (error) {
      setMessage({ kind: 'error', text: problemSentence(error, otherwise) })
    }
    setAsking(false)
    setRunning(false)
  }

  function ask() {
    setMessage(null)
    setAsking(true)
  }

  return (
    <SettingRow
      id={id}
      control={
        <Button variant="outline" size="sm" disabled={isRunning} onClick={ask}>
          {label}
        </Button>
      }
    >
      <RowStatus message={message} />
      <QuestionDialog
        open={isAsking}
        title={question}
        onCancel={() => isRunning || setAsking(false)}
        confirmLabel={label}
        onConfirm={confirm}
        busy={isRunning}
      >
        {text}
      </QuestionDialog>
    </SettingRow>
  )
}
