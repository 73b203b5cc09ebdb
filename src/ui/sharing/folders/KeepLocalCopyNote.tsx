import { cn } from '../../foundation/controls/cn.ts'
import { folderName, isLibraryFolder, keepLocalSteps, PROVIDER_NAMES } from './folderLabels.ts'

/** A folder that lies only online makes each sync wait for the cloud. */
export function KeepLocalCopyNote({ path }: { path: string | null }) {
  // Of a whole cloud storage, nobody should keep every file here.
  const named = path !== null && isLibraryFolder(path) ? `“${folderName(path)}”` : null
  return (
    <div className="rounded-card bg-press px-3 py-2.5 text-caption text-text-3">
      <h4 className="font-semibold text-text">
        Keep {named ?? 'the whole folder'} on this computer
      </h4>
      <p>
        Your cloud storage must keep a copy of every file in {named ?? 'this folder'} on this
        computer, not just online. Otherwise Brindlewick has to wait for the cloud each time.
      </p>
      <ul className="mt-1.5 flex flex-col gap-0.5">
        {keepLocalSteps(path, named ?? 'the folder').map(({ provider, text, isOwn }) => (
          <li key={provider} className={cn(isOwn && 'text-text')}>
            <span className={cn(isOwn && 'font-semibold')}>{PROVIDER_NAMES[provider]}:</span> {text}
          </li>
        ))}
      </ul>
    </div>
  )
}
