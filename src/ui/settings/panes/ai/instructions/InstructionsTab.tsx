/*
 * Waits for the AI status, then lays out the instruction settings for one scope at a time. The
 * instruction set and its save functions come from one useInstructions call, and the scope and
 * entry on view from one useInstructionPlace call, so the parts below work on the same data.
 * Changing the scope swaps the number fields, the texts and the closing section together.
 */
import { useState } from 'react'
import type { AiStatus } from '../../../../../shared/ai/status.ts'
import { Button } from '../../../../foundation/controls/Button.tsx'
import { RowStatus } from '../../../../foundation/settings/RowStatus.tsx'
import { SettingRow } from '../../../../foundation/settings/SettingRow.tsx'
import { SettingsCard } from '../../../../foundation/settings/SettingsCard.tsx'
import { useAiStatus } from '../useAiStatus.ts'
import { FileButtons } from './FileButtons.tsx'
import { InstructionTexts } from './InstructionTexts.tsx'
import { NumberFields } from './NumberFields.tsx'
import { LOCAL_NUMBERS, SHARED_NUMBERS } from './numberSettings.ts'
import { OwnExamples } from './OwnExamples.tsx'
import { PreviewDialog } from './preview/PreviewDialog.tsx'
import { ScopeBar } from './ScopeBar.tsx'
import { Suggestions } from './Suggestions.tsx'
import { useInstructionPlace } from './useInstructionPlace.ts'
import { useInstructions } from './useInstructions.ts'

/** Every text that Brindlewick sends to an AI, to read and to change. */
export function InstructionsTab() {
  const { status, problem } = useAiStatus()
  // A known status wins over a problem, so a later failure doesn't take the editors away. The
  // inner component mounts only here and can rely on having a status.
  if (status) return <Instructions status={status} />
  return (
    <SettingsCard>
      <p role="status" className={problem ? 'px-4 py-3 text-danger' : 'px-4 py-3 text-text-3'}>
        {problem || 'Loading…'}
      </p>
    </SettingsCard>
  )
}

function Instructions({ status }: { status: AiStatus }) {
  const { set, store, save, request } = useInstructions()
  // Derived from the set, so the place follows it. After an import the tab opens the base entry of
  // the default scope, because the new set may have no copy for the provider that was on view.
  const place = useInstructionPlace(set)
  const { scope } = place
  const [isPreviewing, setPreviewing] = useState(false)
  // A provider's own copy has no entry here, so numbers is undefined and the fields are left out.
  // The cast allows a lookup by scopes that the object doesn't list.
  const numbers = { default: SHARED_NUMBERS, local: LOCAL_NUMBERS }[scope as string]
  return (
    <SettingsCard>
      <SettingRow id="ai-instructions">
        <div className="mt-2.5 flex flex-wrap gap-1.5">
          <Button variant="outline" size="sm" onClick={() => setPreviewing(true)}>
            Preview what's sent
          </Button>
          <FileButtons
            set={set}
            save={save}
            request={request}
            onImported={() => place.open('default', 'base')}
          />
        </div>
        <RowStatus message={request.message} />
        <PreviewDialog open={isPreviewing} onOpenChange={setPreviewing} set={set} status={status} />
      </SettingRow>
      <ScopeBar set={set} save={save} status={status} scope={scope} onScope={place.setScope} />
      {numbers && (
        <div className="px-4 py-3">
          <NumberFields key={scope} settings={numbers} set={set} save={save} />
        </div>
      )}
      <InstructionTexts place={place} store={store} />
      <OwnExamples set={set} save={save} />
      {scope === 'default' ? (
        <Suggestions set={set} store={store} />
      ) : (
        <p className="px-4 py-3 text-text-3">
          The three suggestions in the AI assist window are the same for every provider. Choose
          “Every provider” above to change them.
        </p>
      )}
    </SettingsCard>
  )
}
