/*
 * Turns the use of the person's own blocks as examples on or off, and shows the numbers that go
 * with it only while it is on. The switch follows the stored set and keeps no state of its own, so
 * it moves when the save has changed the set.
 */
import type { AiInstructionSet } from '../../../../../shared/ai/instructions/instructionSet.ts'
import { Switch } from '../../../../foundation/controls/Switch.tsx'
import { NumberFields } from './NumberFields.tsx'
import { OWN_EXAMPLES_NUMBERS } from './numberSettings.ts'
import type { SaveInstructions } from './useInstructions.ts'

interface OwnExamplesProps {
  set: AiInstructionSet
  save: SaveInstructions
}

export function OwnExamples({ set, save }: OwnExamplesProps) {
  // Turning this off unmounts the number fields, so a number typed but not saved is lost. The
  // stored numbers stay in the set.
  const { enabled } = set.ownExamples
  function turn(enabled: boolean) {
    // Changes only enabled and spreads the rest from the latest set, so other saved settings, the
    // example numbers among them, survive.
    void save(
      (latest) => ({ ...latest, ownExamples: { ...latest.ownExamples, enabled } }),
      enabled
        ? 'Your blocks will be used as examples.'
        : 'Your blocks will not be used as examples.',
    )
  }
  return (
    <section aria-label="Your own blocks as examples" className="px-4 py-3">
      <div className="flex items-start gap-6">
        <div className="min-w-0 flex-1">
          <label htmlFor="ai-own-examples" className="font-medium">
            Use my own blocks as examples
          </label>
          <p className="max-w-128 text-text-3">
            When this is on, AI assist on a block also sends a few of your other blocks of the same
            type, from the same library, so the result matches how you write. The most recently
            changed come first. Blocks from packs, archived blocks and the block you are working on
            are left out. With a cloud provider, their text is sent along with the block's own. With
            the local model, nothing leaves this computer.
          </p>
        </div>
        <Switch id="ai-own-examples" checked={enabled} onCheckedChange={turn} />
      </div>
      {enabled && (
        <div className="mt-3">
          <NumberFields settings={OWN_EXAMPLES_NUMBERS} set={set} save={save} />
        </div>
      )}
    </section>
  )
}
