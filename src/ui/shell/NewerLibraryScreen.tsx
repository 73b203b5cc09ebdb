/*
 * Tells that the library needs a newer app and offers the update right there. One update state
 * feeds both the status line and the button, so the two agree.
 */
import { NEWER_LIBRARY_MESSAGE } from '../../shared/libraries.ts'
import { Card } from '../foundation/controls/Card.tsx'
import { UpdateActionButton } from '../updates/UpdateActionButton.tsx'
import { updateStatusText } from '../updates/updateStatusText.ts'
import { useUpdateState } from '../updates/useUpdateState.ts'

/** A newer version has written the library: this one can open nothing, only update itself. */
export function NewerLibraryScreen() {
  // Spread whole into the button below, so its fields have to match that button's props.
  const updates = useUpdateState()
  // With updates off, only the heading and the message remain.
  return (
    <main className="flex h-full overflow-y-auto bg-chrome p-5">
      <Card className="m-auto w-full max-w-110 rounded-dialog p-6">
        <h1 className="text-heading font-semibold">Update Brindlewick to open your library</h1>
        <p className="mt-3 text-text-2">{NEWER_LIBRARY_MESSAGE}</p>
        {updates.state.status !== 'off' && (
          <>
            <p role="status" className="mt-4 mb-3">
              {updateStatusText(updates.state)}
            </p>
            <UpdateActionButton {...updates} />
          </>
        )}
      </Card>
    </main>
  )
}
