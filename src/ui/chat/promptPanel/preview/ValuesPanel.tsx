import { RuntimeValuesForm } from '../../../items/runtime/RuntimeValuesForm.tsx'
import { VALUES_TITLE, valuesOwner } from '../../../items/runtime/valuesOwner.ts'
import type { ArtifactEntry } from '../../../library/entries/entries.ts'
import type { useEntryRun } from './useEntryRun.ts'

interface ValuesPanelProps {
  entry: ArtifactEntry
  run: ReturnType<typeof useEntryRun>
  pending: NonNullable<ReturnType<typeof useEntryRun>['pending']>
  onWanted: () => void
}

/** Asks for the values of what is about to be copied or run. */
export function ValuesPanel({ entry, run, pending, onWanted }: ValuesPanelProps) {
  const { isSkill, runtime, template, charLimit, how } = pending
  const submitLabel = run.awaited?.label ?? (isSkill ? 'Copy SKILL.md' : undefined)
  return (
    <section aria-labelledby="panel-values" className="flex flex-col gap-3">
      <div>
        <h3 id="panel-values" className="font-strong">
          {VALUES_TITLE}
        </h3>
        <p className="text-text-3">
          Type a value for each one, then {submitLabel ? `choose ${submitLabel}` : 'copy'}. Press
          Enter to move to the next box.
        </p>
        {run.awaited?.note && <p className="text-text-3">{run.awaited.note}</p>}
      </div>
      <RuntimeValuesForm
        runtime={runtime}
        template={isSkill ? undefined : template}
        charLimit={charLimit}
        submitLabel={submitLabel}
        keepsAsWritten={isSkill}
        owner={{ ...valuesOwner(entry.kind, entry), how }}
        onWanted={onWanted}
        onCopy={run.finish}
        onClose={run.close}
      />
    </section>
  )
}
