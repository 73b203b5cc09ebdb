import { useState } from 'react'
import type { KitInput } from '../../../shared/schemas/kits.ts'
import type { RestoreAnswer } from '../../../shared/schemas/sharing.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { Label } from '../../foundation/controls/Label.tsx'
import { Textarea } from '../../foundation/controls/Textarea.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { ApprovalCode } from '../ApprovalCode.tsx'
import { findInvite } from '../findInvite.ts'
import { FolderPicker } from '../folders/FolderPicker.tsx'
import { KeepLocalCopyNote } from '../folders/KeepLocalCopyNote.tsx'
import { DialogButtons, SharingDialog } from '../SharingDialog.tsx'
import { declinedIn } from '../standing.ts'
import { useCatchUp } from '../useCatchUp.ts'
import { useChange } from '../useChange.ts'
import { KitInputFields } from './KitInputFields.tsx'

/** Brings a library to a new computer when none of the person's others is there. */
export function RestoreWithKitDialog({ onClose }: { onClose: () => void }) {
  const { entries } = useLibraries()
  const catchUp = useCatchUp()
  const [kit, setKit] = useState<KitInput | null>(null)
  const [folder, setFolder] = useState<string | null>(null)
  const [invite, setInvite] = useState('')
  const [result, setResult] = useState<RestoreAnswer | null>(null)
  const { change, running, problem } = useChange(folder)

  function restore(kit: KitInput, location: string) {
    const line = findInvite(invite)?.line ?? invite.trim()
    void change({
      send: () => apiClient.libraries.restore({ kit, location, ...(line && { invite: line }) }),
      keep: setResult,
      follow: catchUp,
    })
  }

  const isReady = kit !== null && folder !== null
  const declined = result && declinedIn(entries, result.libraryId)
  const isIn = entries.some((it) => it.library.id === result?.libraryId && it.sync?.member)
  return (
    <SharingDialog
      title="Restore with your recovery kit"
      description="For a new computer when none of your other computers is available. If you still have one, add this computer from there instead."
      onClose={onClose}
      onSubmit={() => isReady && restore(kit, folder)}
      problem={problem}
    >
      {result ? (
        <>
          {result.approved || isIn ? (
            <p data-restore-done>
              You’re back in. The library is syncing to this computer now. Your old computers still
              get everything new until they’re removed.
            </p>
          ) : declined ? (
            <p role="status">{declined}</p>
          ) : (
            <div data-join-waiting className="flex flex-col gap-4">
              <p>
                Your recovery kit proved it’s you. The primary owner approves this computer with one
                click; their computer shows this code:
              </p>
              <ApprovalCode code={result.approvalCode} pc={result.pc} />
            </div>
          )}
          <DialogButtons>
            <Button autoFocus onClick={onClose}>
              Close
            </Button>
          </DialogButtons>
        </>
      ) : (
        <>
          <KitInputFields onChange={setKit} disabled={running} />
          <div className="flex flex-col gap-1.5">
            <h3 className="text-caption font-strong">The library’s folder</h3>
            <FolderPicker
              value={folder}
              onChange={setFolder}
              title="Choose the library’s folder"
              disabled={running}
            />
          </div>
          <KeepLocalCopyNote path={folder} />
          <div className="flex flex-col gap-1.5">
            <Label htmlFor="restore-invite">Restoring a team library? Its invite</Label>
            <Textarea
              id="restore-invite"
              rows={2}
              spellCheck={false}
              value={invite}
              onChange={(event) => setInvite(event.target.value)}
              className="min-h-0 text-small"
            />
          </div>
          <DialogButtons guides={['lost-device']}>
            <Button
              type="submit"
              variant={isReady ? 'default' : 'outline'}
              busy={running}
              disabled={!isReady}
            >
              Restore
            </Button>
          </DialogButtons>
        </>
      )}
    </SharingDialog>
  )
}
