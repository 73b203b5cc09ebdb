import type { LibraryVariable } from '../../shared/schemas/variables.ts'
import type { NewVariable } from '../foundation/state/screens.ts'
import { useLastShown } from '../foundation/useLastShown.ts'
import { DetailPane, EmptyDetailPane } from '../library/DetailPane.tsx'
import { VariableForm } from './VariableForm.tsx'

interface VariableDetailPaneProps {
  /** Null while none is open. */
  variable: LibraryVariable | null
  /** Shows the form for a new one. */
  creating: boolean
  /** What the new one starts with. */
  start: NewVariable | null
  onClose: () => void
  onCreated: (variable: { id: string }) => void
}

/** The form for one variable. Its owner makes it anew for each variable that it opens. */
export function VariableDetailPane({ variable, creating, ...form }: VariableDetailPaneProps) {
  const { shown } = useLastShown(variable)
  const empty = <EmptyDetailPane>Select a variable to view it here.</EmptyDetailPane>
  if (!shown && !creating) return empty
  return (
    <DetailPane label={shown?.name ?? 'New variable'}>
      <VariableForm variable={shown} {...form} ifGone={variable || creating ? null : empty} />
    </DetailPane>
  )
}
