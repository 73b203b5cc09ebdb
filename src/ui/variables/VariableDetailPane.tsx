import type { LibraryVariable } from '../../shared/schemas/variables.ts'
import type { NewVariable } from '../foundation/state/screens.ts'
import { MissingItem } from '../items/MissingItem.tsx'
import { EmptyDetailPane } from '../library/DetailPane.tsx'
import { VariableForm } from './VariableForm.tsx'

interface VariableDetailPaneProps {
  /** The variable that is open; null: none is. */
  openId: string | null
  /** Null while none is open, or the open one isn't in the list. */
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
  if (variable || creating) return <VariableForm variable={variable} {...form} />
  if (openId) return <MissingItem kind="variable" id={openId} onClose={form.onClose} />
  return <EmptyDetailPane>Select a variable to view it here.</EmptyDetailPane>
}
