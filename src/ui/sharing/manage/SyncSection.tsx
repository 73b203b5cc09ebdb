import { type ReactNode, useState } from 'react'
import type { LibraryOverviewEntry } from '../../../shared/schemas/libraries.ts'
import type { SyncIssue } from '../../../shared/schemas/sharing.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { Message } from '../../foundation/controls/Message.tsx'
import { syncStateLabel } from '../../foundation/controls/syncStateLabel.ts'
import { useQuestion } from '../../foundation/controls/useQuestion.tsx'
import { tellRefusal } from '../../foundation/refusal.ts'
import { useLibraryDialogs } from '../../foundation/state/useLibraryDialogs.tsx'
import { FolderPicker } from '../folders/FolderPicker.tsx'
import { folderLabel, folderName, libraryFolderName } from '../folders/folderLabels.ts'
import { KeepLocalCopyNote } from '../folders/KeepLocalCopyNote.tsx'
import { Section, SectionAction } from './Section.tsx'
import type { ManagedLibrary } from './useManagedLibrary.ts'

/** Choosing the folder again mends these. */
const FOLDER_TROUBLE = ['offline', 'folder-emptied', 'folder-mismatch']
/** These end by themselves. */
const WAITING = ['gap', 'waiting-for-cloud', 'record-waiting']
/** The list of members marks computers with an older Brindlewick. */
const TOLD_ELSEWHERE = [...FOLDER_TROUBLE, ...WAITING, 'older-pcs', 'list-chosen']

export function SyncSection({ managed }: { managed: ManagedLibrary }) {
  const { entry, library, syncing, isTeam, isBusy, act } = managed
  const { open } = useLibraryDialogs()
  if (!syncing) {
    return (
      <Section title="Sync" guides={['team-libraries']}>
        {isTeam && library.role === 'owner' ? (
          <ShareIt managed={managed} />
        ) : (
          <p>Only on this computer.</p>
        )}
      </Section>
    )
  }
  const issues = entry.sync?.issues ?? []
  const chosen = issues.find(({ code }) => code === 'list-chosen')
  const trouble = issues.find(({ code }) => FOLDER_TROUBLE.includes(code))
  return (
    <Section title="Sync" guides={['sync-problems']}>
      <div className="flex items-center gap-4">
        <p className="min-w-0 flex-1" title={library.location ?? undefined}>
          {syncStateLabel(entry)}{' '}
          <span className="text-text-3">· syncs through {folderLabel(library.location ?? '')}</span>
        </p>
        <Button
          variant="outline"
          size="sm"
          disabled={isBusy}
          onClick={() => act(() => apiClient.libraries.sync(library.id))}
        >
          Sync now
        </Button>
      </div>
      {trouble && <FolderTrouble managed={managed} issue={trouble} />}
      {messagesOf(issues.filter(({ code }) => WAITING.includes(code))).map((message) => (
        <p key={message} className="text-small text-text-3">
          {message}
        </p>
      ))}
      {chosen && (
        <SectionAction text={chosen.message}>
          <Button
            variant="outline"
            size="sm"
            onClick={() => open({ kind: 'choose-list', libraryId: library.id })}
          >
            Choose again…
          </Button>
        </SectionAction>
      )}
    </Section>
  )
}

/** Several files with the same trouble read the same. */
function messagesOf(issues: readonly SyncIssue[]): string[] {
  return [...new Set(issues.map(({ message }) => message))]
}

export function AttentionSection({ entry }: { entry: LibraryOverviewEntry }) {
  const issues = (entry.sync?.issues ?? []).filter(({ code }) => !TOLD_ELSEWHERE.includes(code))
  if (issues.length === 0) return null
  return (
    <Section title="Needs attention">
      <Message kind="warning">
        {messagesOf(issues).map((message) => (
          <p key={message}>{message}</p>
        ))}
        <p className="mt-1 text-text-2">Notifications has what to do about each of these.</p>
      </Message>
    </Section>
  )
}

function ShareIt({ managed }: { managed: ManagedLibrary }): ReactNode {
  const { library, isBusy, act } = managed
  const [folder, setFolder] = useState<string | null>(null)
  async function share(location: string) {
    await apiClient.libraries.connect(library.id, location, { createFolder: true })
    // The next pass does it too.
    apiClient.sync.now().catch(() => {})
  }
  return (
    <>
      <p>Only on this computer. Share it through a folder in the cloud storage your team uses.</p>
      <FolderPicker
        value={folder}
        onChange={setFolder}
        title="Choose where to make the library’s folder"
        makes={libraryFolderName(library.name)}
        disabled={isBusy}
      />
      <KeepLocalCopyNote path={folder} />
      <Button
        variant={folder ? 'default' : 'outline'}
        disabled={!folder || isBusy}
        onClick={() => folder && act(() => share(folder))}
        className="self-end"
      >
        Share through this folder
      </Button>
    </>
  )
}

function FolderTrouble({ managed, issue }: { managed: ManagedLibrary; issue: SyncIssue }) {
  const { library, isTeam, isPrimary, isBusy, act, signAct } = managed
  const { ask, questionDialog } = useQuestion()
  const { name } = library

  async function chooseAgain() {
    const path = await window.brindleWick
      ?.pickFolder(`Choose the folder for ${name}`)
      .catch(tellRefusal)
    if (!path) return
    await act(
      () => apiClient.libraries.chooseFolderAgain(library.id, path),
      `${name} syncs through ${folderLabel(path)} again.`,
    )
  }
  async function putInNewFolder() {
    const makes = libraryFolderName(name)
    const path = await window.brindleWick
      ?.pickFolder('Choose where to make the new folder', makes)
      .catch(tellRefusal)
    if (!path) return
    const label = folderLabel(path)
    const isSure = await ask({
      title: `Put ${name} in a new folder, ${label}?`,
      text: `Brindlewick makes the folder and copies ${name} into it from this computer.`,
      confirmLabel: 'Put it in a new folder',
      harmful: false,
    })
    if (!isSure) return
    await signAct(
      () => apiClient.libraries.putInNewFolder(library.id, path),
      isTeam
        ? `${name} is now in ${label}. Share “${folderName(path)}” with everyone in ${name}, letting them make changes. On their computers, they choose it with “Choose the folder again”.`
        : `Your personal library is now in ${label}. On your other computers, choose it with “Choose the folder again”.`,
    )
  }

  return (
    <Message
      kind="warning"
      action={
        <>
          <Button size="row" disabled={isBusy} onClick={chooseAgain}>
            Choose the folder again…
          </Button>
          {isPrimary && (
            <Button variant="outline" size="row" disabled={isBusy} onClick={putInNewFolder}>
              Put {name} in a new folder…
            </Button>
          )}
          {isPrimary && (
            <p className="text-caption text-text-2">
              {isTeam
                ? `If the folder is gone, put ${name} in a new folder. Brindlewick rebuilds it from this computer; then share the new folder with everyone in ${name}, and they choose it with “Choose the folder again”.`
                : 'If the folder is gone, put your personal library in a new folder. Brindlewick rebuilds it from this computer; on your other computers, choose it with “Choose the folder again”.'}
            </p>
          )}
        </>
      }
    >
      {troubleText(issue.code, `“${folderName(library.location ?? '')}”`)}
      {questionDialog}
    </Message>
  )
}

function troubleText(code: string, folder: string): string {
  switch (code) {
    case 'offline':
      return `Brindlewick can’t reach ${folder}. If it was moved, renamed or reconnected, choose it where it is now.`
    case 'folder-mismatch':
      return `${folder} holds another library. If you moved the library’s folder, choose it where it is now.`
  }
  return `${folder} was empty. If you moved the library’s folder, choose it where it is now.`
}
