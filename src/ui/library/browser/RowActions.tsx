/*
 * Draws an entry's actions as icon buttons. EntryItem may skip a redraw when only the handlers
 * have changed, so a click finds the current action through the latest acts.
 */
import { Button } from '../../foundation/controls/Button.tsx'
import type { RowAction } from '../contracts.ts'
import type { ArtifactEntry } from '../entries/entries.ts'
import { useLatestActs } from './latestActs.ts'

interface RowActionsProps {
  actions: readonly RowAction[]
  entry: ArtifactEntry
}

/** The icon buttons of a row or tile, without those that don't apply to it. */
export function RowActions({ actions, entry }: RowActionsProps) {
  const acts = useLatestActs()
  // The plain label is the identity, not the text from labelFor, so labels must be unique. If the
  // action is gone by then, nothing happens.
  const carryOut = (label: string) =>
    acts.current.rowActions.find((action) => action.label === label)?.onSelect(entry)

  return actions
    .filter(({ isVisible }) => isVisible?.(entry) ?? true)
    .map(({ label, labelFor, icon: Icon }) => (
      <Button
        key={label}
        variant="ghost"
        size="icon-row"
        aria-label={labelFor?.(entry) ?? label}
        title={labelFor?.(entry) ?? label}
        onClick={() => carryOut(label)}
        className="size-6"
      >
        <Icon aria-hidden />
      </Button>
    ))
}
