/** The browser takes the longest at a start, so it is the first thing to be started. */

import { join } from 'node:path'
import { DOWNLOADS_RUNNING_CHANNEL } from '../../bridge/channels.ts'
import { systemDialogs } from '../../platform/dialogs.ts'
import { type Certificate, createCertificate } from '../../platform/window/certificate.ts'
import { type Desktop, startDesktop } from '../../platform/window/desktop.ts'
import { latestBuild } from '../../platform/window/pages.ts'
import { APP_FOLDER } from '../appFolder.ts'
import { dataFolder } from '../dataFolder.ts'
import { noteFailedDownload } from '../notices/windowNotices.ts'
import { askForDownloads } from './downloads.ts'
import { getMainWindow } from './mainWindow.ts'

export interface EarlyBrowser {
  /** The window trusts the API by it. */
  certificate: Certificate
  desktop: Promise<Desktop>
}

export function startBrowserEarly(): EarlyBrowser {
  const certificate = createCertificate()
  const desktop = startDesktop({
    profileFolder: join(dataFolder(), 'browser'),
    pagesFolder: latestBuild(APP_FOLDER),
    trustedKey: certificate.fingerprint,
    ownWordsFile: ownWordsFile(),
    chooseDownloadPath: askForDownloads(systemDialogs()),
    onDownloadFailed: noteFailedDownload,
    onDownloadsRunning: (count) => getMainWindow()?.push(DOWNLOADS_RUNNING_CHANNEL, count),
  })
  desktop.catch(() => {}) // told when the window should open
  return { certificate, desktop }
}

/** The words that the person added to the dictionary. */
export function ownWordsFile() {
  return join(dataFolder(), 'dictionary.txt')
}
