import type { LibraryVariable } from '../../shared/schemas/variables.ts'
import { valuesHolding } from '../../shared/text/variableUsage.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'

/** Says which other variables need this one, which no text may name. */
export function InOtherValues({ variable }: { variable: LibraryVariable }) {
  const { variables } = useAppData()
  const tokens = valuesHolding(variable, variables).map(({ name }) => `{{${name}}}`)
  return (
    tokens.length > 0 && (
      <p>
        <code>{`{{${variable.name}}}`}</code> is in the value of <code>{tokens.join(', ')}</code>.
      </p>
    )
  )
}
