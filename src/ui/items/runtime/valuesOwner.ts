import type { EntityType } from '../../../shared/items.ts'
import { itemTarget } from '../../foundation/state/screens.ts'
import type { DroppedText } from '../../foundation/state/unsavedForms.ts'
import type { RuntimeFields } from './runtimeFields.ts'

export const VALUES_TITLE = 'Fill in your values'

/** Whose text asks for values: what was typed for it, and not used, comes back to it alone. */
export interface ValuesOwner extends Pick<DroppedText, 'key' | 'what' | 'target'> {
  /** How the text is to be used: that comes back, too, but for functions after the next start. */
  how?: object
}

export type TypedValues<How = object> = Partial<How> & { fields: RuntimeFields }

/** Whatever shows the item takes them back (`useOpener`); where nothing does, it is opened. */
export function valuesOwner(kind: EntityType, { id, name }: { id: string; name: string }) {
  return {
    key: valuesKey(kind, id),
    what: `${name}: “${VALUES_TITLE}”`,
    target: itemTarget(kind, id),
  }
}

export const valuesKey = (kind: EntityType, id: string) => `values of ${kind} ${id}`
