import type { LibraryVariable } from '../../shared/schemas/variables.ts'
import type { NewVariable } from '../foundation/state/screens.ts'
import { useLastShown } from '../foundation/useLastShown.ts'
import { MissingItem } from '../items/MissingItem.tsx'
import { EmptyDetailPane } from '../library/DetailPane.tsx'
import { VariableForm } from './VariableForm.tsx'

interface VariableDetailPaneProps {
  /** The variable that is open; null: none is. */
  openId: string | null
  /** The same as it is stored; null while the list doesn't have it. */
  variable: LibraryVariable | null
  /** Shows the form for a new one. */
  creating: boolean
  /** What the new one starts with. */
  start: NewVariable | null
  onClose: () => void
  onCreated: (variable: { id: string }) => void
}

/** The form for one variable. Its owner makes it anew for each variable that it opens. */
export function VariableDetailPane({
  openId,
  variable,
  creating,
  ...form
}: VariableDetailPaneProps) {
  const { shown } = useLastShown(variable)
  const missing = openId ? (
    <MissingItem kind="variable" id={openId} onClose={form.onClose} />
  ) : (
    <EmptyDetailPane>Select a variable to view it here.</EmptyDetailPane>
  )
  if (!shown && !creating) return missing
  return <VariableForm variable={shown} {...form} ifGone={variable || creating ? null : missing} />
}
