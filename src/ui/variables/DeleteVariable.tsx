import type { LibraryVariable } from '../../shared/schemas/variables.ts'
import { announce } from '../foundation/announce.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { QuestionDialog } from '../foundation/controls/QuestionDialog.tsx'
import { nameInText } from '../foundation/nameInText.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useLibraries } from '../foundation/state/useLibraries.tsx'
import { useLastShown } from '../foundation/useLastShown.ts'
import { useRequest } from '../foundation/useRequest.ts'
import { InOtherValues } from './InOtherValues.tsx'

interface DeleteVariableProps {
  /** Null while nothing is asked. */
  variable: LibraryVariable | null
  onClose: () => void
  onDeleted: (variable: LibraryVariable) => void
}

/** Asks before a variable is deleted: there is no way back. */
export function DeleteVariable({ variable, ...props }: DeleteVariableProps) {
  const { shown, round } = useLastShown(variable)
  return shown && <Question key={round} open={variable !== null} variable={shown} {...props} />
}

function Question({
  open,
  variable,
  onClose,
  onDeleted,
}: DeleteVariableProps & { open: boolean; variable: LibraryVariable }) {
  const { reloadVariables } = useAppData()
  const { team } = useLibraries().ownersOf([variable])
  const { run, running, problem } = useRequest()

  const deleteIt = () =>
    run(async () => {
      await apiClient.variables.delete(variable.id)
      announce('Deleted')
      onDeleted(variable)
      await reloadVariables().catch(() => {}) // it is gone all the same
      onClose()
    })
  return (
    <QuestionDialog
      open={open}
      title={`Delete variable “${nameInText(variable.name)}”?`}
      onCancel={onClose}
      confirmLabel={team ? 'Delete for everyone' : 'Delete'}
      onConfirm={deleteIt}
      busy={running}
      problem={problem}
    >
      {team
        ? `Everyone in ${team} loses it and its value, and it can’t be restored. `
        : 'Its value goes with it, and can’t be restored. '}
      Any <code>{`{{${variable.name}}}`}</code> references left in {team ? 'its' : 'your'} blocks or
      prompts will show up as an undefined variable instead of being removed automatically.
      <InOtherValues variable={variable} />
    </QuestionDialog>
  )
}
