import {
  type FeatureId,
  type FeatureSwitches,
  isFeatureOn,
} from '../../../shared/settings/features.ts'
import { keepLatestTexts } from './typedTexts.ts'
import { guardWindow } from './unsavedForms.ts'

/**
 * What is asked about last, when the window is to be closed: websites, which can say only after a
 * moment whether they hold typed text, and work that isn't finished (`runningWork.ts`).
 */
interface LateForms {
  /** Switched off, it takes them away. */
  feature?: FeatureId
  /** Whether the person has done anything there: else nobody has to wait for an answer. */
  wereUsed(): boolean
  /** Asks the person about each that holds text; false: they want to keep one. */
  mayClose(): Promise<boolean>
}

const all = new Set<LateForms>()

/** Gives the function that takes them out again. */
export function addLateForms(forms: LateForms): () => void {
  all.add(forms)
  return () => {
    all.delete(forms)
  }
}

/** For what ends the whole window. Goes on at once when there is nothing to ask about. */
export function guardClosing(proceed: () => void) {
  guardWindow((discarded) =>
    askAbout([...all], () => {
      if (discarded.size === 0) proceed()
      // The next start would offer what the person has just let go of.
      else void keepLatestTexts().then(proceed)
    }),
  )
}

/** The same for what a change of the features takes away. */
export function guardFeatures(next: FeatureSwitches, proceed: () => void) {
  const isTaken = ({ feature }: LateForms) => feature !== undefined && !isFeatureOn(next, feature)
  askAbout([...all].filter(isTaken), proceed)
}

function askAbout(forms: readonly LateForms[], proceed: () => void) {
  const used = forms.filter((it) => it.wereUsed())
  if (used.length === 0) proceed()
  else void closeAll(used).then((mayClose) => mayClose && proceed())
}

async function closeAll(used: readonly LateForms[]): Promise<boolean> {
  for (const forms of used) {
    if (!(await forms.mayClose())) return false
  }
  return true
}
