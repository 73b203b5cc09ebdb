/**
 * What is asked about last, when the window is to be closed: websites, which can say only after a
 * moment whether they hold typed text, and work that isn't finished (`runningWork.ts`).
 */
interface LateForms {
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

/** Null: there is nothing to ask. */
export function askLateForms(): Promise<boolean> | null {
  const used = [...all].filter((forms) => forms.wereUsed())
  return used.length === 0 ? null : closeAll(used)
}

async function closeAll(used: readonly LateForms[]): Promise<boolean> {
  for (const forms of used) {
    if (!(await forms.mayClose())) return false
  }
  return true
}
