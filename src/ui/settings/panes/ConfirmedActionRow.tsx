import { useState } from 'react'
import { Button } from '../../foundation/controls/Button.tsx'
import { QuestionDialog } from '../../foundation/controls/QuestionDialog.tsx'
import type { SettingId } from '../../foundation/settings/panes.ts'
import { RowStatus } from '../../foundation/settings/RowStatus.tsx'
import { SettingRow } from '../../foundation/settings/SettingRow.tsx'
import { useRowRequest } from '../../foundation/settings/useRowRequest.ts'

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
  const request = useRowRequest(otherwise)

  async function confirm() {
    await request.run(run)
    setAsking(false)
  }

  function ask() {
    request.say()
    setAsking(true)
  }

  return (
    <SettingRow
      id={id}
      control={
        <Button variant="outline" size="sm" disabled={request.running} onClick={ask}>
          {label}
        </Button>
      }
    >
      <RowStatus message={request.message} />
      <QuestionDialog
        open={isAsking}
        title={question}
        onCancel={() => request.running || setAsking(false)}
        confirmLabel={label}
        onConfirm={confirm}
        busy={request.running}
      >
        {text}
      </QuestionDialog>
    </SettingRow>
  )
}
