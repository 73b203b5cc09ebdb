import type { AiInstructionSet } from '../../../../../shared/ai/instructions/instructionSet.ts'
import { useRowRequest } from '../../../../foundation/settings/useRowRequest.ts'
import { useSettings } from '../../../../foundation/state/useSettings.tsx'

/** Stores the set with one thing changed, and says so; false when that failed. */
export type SaveInstructions = (
  change: (set: AiInstructionSet) => AiInstructionSet,
  done?: string,
) => Promise<boolean>

/** The same for one that says itself what came of it: it fails like the request. */
export type StoreInstructions = (
  change: (set: AiInstructionSet) => AiInstructionSet,
) => Promise<void>

const NOT_SAVED = 'Could not save the instructions.'

/** The person's instructions as they are stored, and the one way to change them. */
export function useInstructions() {
  const { settings, updateSettings } = useSettings()
  const request = useRowRequest(NOT_SAVED)

  const store: StoreInstructions = async (change) => {
    await updateSettings((latest) => ({ aiInstructions: change(latest.aiInstructions) }))
  }
  const save: SaveInstructions = (change, done) => request.run(() => store(change).then(() => done))
  return { set: settings.aiInstructions, store, save, request }
}

/** For a text with buttons of its own: what came of them is said beside it. */
export function useTextSave() {
  const { run, running, message, say } = useRowRequest(NOT_SAVED)
  return {
    isBusy: running,
    message,
    save: (store: () => Promise<void>, said: string) => run(() => store().then(() => said)),
    /** The person goes on writing: what was wrong is perhaps just being mended. */
    forget: () => message?.kind === 'ok' && say(),
  }
}
