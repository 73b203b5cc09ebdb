import type { EntityType } from '../../shared/items.ts'
import { useSettings } from '../foundation/state/useSettings.tsx'
import type { BuildChange } from './composition/build.ts'
import { addEmbeddedBlock, addReference, addStep } from './composition/changes.ts'

/** Puts cards on the canvas, with the headers that the person wants on new ones. */
export function useAddCard(change: (change: BuildChange) => void) {
  const { settings } = useSettings()
  const includes = {
    includeName: settings.defaultIncludeName,
    includeType: settings.defaultIncludeType,
  }
  const stepIncludes = {
    includeStep: settings.defaultIncludeStep,
    includeName: settings.defaultIncludeStepName,
  }
  return {
    /** A block, or a prompt as a step; without an index at the end. */
    addCard(kind: EntityType, id: string, index?: number) {
      change(
        kind === 'block' ? addReference(id, includes, index) : addStep(id, stepIncludes, index),
      )
    },
    addNewBlock: (type: string) => change(addEmbeddedBlock(type, includes)),
  }
}
