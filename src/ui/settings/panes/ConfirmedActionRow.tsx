import { useState } from 'react'
import { Button } from '../../foundation/controls/Button.tsx'
import { QuestionDialog } from '../../foundation/controls/QuestionDialog.tsx'
import type { SettingId } from '../../foundation/settings/panes.ts'
import { RowStatus, rowMessage } from '../../foundation/settings/RowStatus.tsx'
import { SettingRow } from '../../foundation/settings/SettingRow.tsx'
import { useRequest } from '../../foundation/useRequest.ts'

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
  const [done, setDone] = useState('')
  const request = useRequest(otherwise)

  async function confirm() {
    await request.run(async () => setDone(await run()))
    setAsking(false)
  }

  function ask() {
    setDone('')
    request.setProblem('')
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
      <RowStatus message={rowMessage(done, request.problem)} />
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
