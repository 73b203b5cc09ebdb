import { useState } from 'react'
import { RuntimeValuesForm } from '../../../items/runtime/RuntimeValuesForm.tsx'
import {
  useReturningValues,
  VALUES_TITLE,
  valuesOwner,
} from '../../../items/runtime/useReturningValues.ts'
import { skillValuesOwner } from '../../../items/skills/useSkillActions.tsx'
import { runOwner, type useEntryRun } from './useEntryRun.ts'

interface ValuesPanelProps {
  run: ReturnType<typeof useEntryRun>
  pending: NonNullable<ReturnType<typeof useEntryRun>['pending']>
}

/** Asks for the values of what is about to be copied or run. */
export function ValuesPanel({ run, pending }: ValuesPanelProps) {
  const { isSkill, runtime, template, charLimit, entry } = pending
  // What was to be run isn't there any more after the next start: the item asks for them itself.
  const [keptFor] = useState(() =>
    isSkill
      ? { owner: skillValuesOwner(entry), again: { mode: 'copy', id: entry.id } }
      : { owner: valuesOwner(entry.kind, entry), again: undefined },
  )
  const values = useReturningValues(runOwner(pending), pending, run.cancel, pending.held, keptFor)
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
        onCopy={run.finish}
        {...values}
      />
    </section>
  )
}
