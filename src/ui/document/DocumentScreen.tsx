import { useScreenRequest } from '../foundation/state/useScreen.ts'
import { useLastShown } from '../foundation/useLastShown.ts'
import { DocumentForm } from './DocumentForm.tsx'
import { draftOf, newDraft } from './documentDraft.ts'

/** Where documents are written, and Skills that aren't made of blocks. */
export function DocumentScreen() {
  // It stays in sight until the code of the next screen is there.
  const { shown, round } = useLastShown(useScreenRequest('document') ?? null)
  if (!shown) return null
  const form =
    'prompt' in shown
      ? { opened: shown.prompt, start: draftOf(shown.prompt) }
      : { opened: null, start: newDraft(shown.create) }
  return <DocumentForm key={round} {...form} />
}
