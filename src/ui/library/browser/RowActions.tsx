import { Button } from '../../foundation/controls/Button.tsx'
import type { RowAction } from '../contracts.ts'
import type { ArtifactEntry } from '../entries.ts'

interface RowActionsProps {
  actions: readonly RowAction[]
  entry: ArtifactEntry
}

/** The icon buttons of a row or tile, without those that don't apply to it. */
export function RowActions({ actions, entry }: RowActionsProps) {
  return actions
    .filter(({ isVisible }) => isVisible?.(entry) ?? true)
    .map((action) => <RowActionButton key={action.label} action={action} entry={entry} />)
}

function RowActionButton({ action, entry }: { action: RowAction; entry: ArtifactEntry }) {
  const ownLabel = action.labelFor?.(entry)
  return (
    <Button
      variant="ghost"
      size="icon-row"
      aria-label={ownLabel ?? action.label}
      title={ownLabel ?? action.label}
      onClick={() => action.onSelect(entry)}
      className="size-6"
    >
      <action.icon aria-hidden />
    </Button>
  )
}
