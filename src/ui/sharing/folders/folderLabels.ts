/** How the dialogs name a shared folder and the cloud storage that it lies in. */
import { cleanFolderName } from '../../../shared/folderNames.ts'
import { isMac } from '../../foundation/platform.ts'

type CloudProvider = 'onedrive' | 'google-drive' | 'dropbox' | 'other'

export const PROVIDER_NAMES: Readonly<Record<CloudProvider, string>> = {
  onedrive: 'OneDrive',
  'google-drive': 'Google Drive',
  dropbox: 'Dropbox',
  other: 'your cloud storage',
}

export function providerOf(path: string): CloudProvider {
  const text = path.toLowerCase().replaceAll('\\', '/')
  if (text.includes('/onedrive')) return 'onedrive'
  if (/google ?drive|\/my drive/.test(text)) return 'google-drive'
  return text.includes('/dropbox') ? 'dropbox' : 'other'
}

function partsOf(path: string): string[] {
  return path.split(/[\\/]/).filter((part) => part !== '')
}

export function folderName(path: string): string {
  return partsOf(path).at(-1) ?? path
}

/** Its name, and the folder above it: from that one sees whether it lies in the right place. */
export function folderLabel(path: string): string {
  const above = partsOf(path).at(-2)
  return above === undefined ? folderName(path) : `${folderName(path)}, in ${above}`
}

const LIBRARY_FOLDER = 'Brindlewick - '

/** What the folder of a library is called. */
export function libraryFolderName(libraryName: string): string {
  return `${LIBRARY_FOLDER}${cleanFolderName(libraryName) || 'Library'}`
}

/** Whether one called `makes` is there already: the folder to be made has a number then, or lies in it. */
export function isThereAlready(makes: string, folder: string | null): boolean {
  const at = folder?.indexOf(makes) ?? -1
  return at >= 0 && at + makes.length < folder!.length
}

/** False for the folder above one, which may be chosen in its place. */
export function isLibraryFolder(path: string): boolean {
  return folderName(path).startsWith(LIBRARY_FOLDER)
}

/** How to have a storage keep a whole folder on this computer; `folder` is what to call it. */
export function keepLocalSteps(path: string | null, folder: string) {
  const files = isMac ? 'Finder' : 'File Explorer'
  const steps: readonly { provider: CloudProvider; text: string }[] = [
    {
      provider: 'onedrive',
      text: `Right-click ${folder} in ${files} and choose “Always keep on this device”.`,
    },
    {
      provider: 'google-drive',
      text: `Right-click ${folder} and choose “Available offline”.`,
    },
    { provider: 'dropbox', text: `Right-click ${folder} and choose “Make available offline”.` },
  ]
  const own = path === null ? 'other' : providerOf(path)
  return steps
    .map((step) => ({ ...step, isOwn: step.provider === own }))
    .sort((a, b) => Number(b.isOwn) - Number(a.isOwn))
}
