/** What the window's page can't do itself: ask for folders and files, and take the focus back. */

import { dirname, join } from 'node:path'
import {
  PICK_FOLDER_CHANNEL,
  REFOCUS_WINDOW_CHANNEL,
  SAVE_FILE_CHANNEL,
} from '../../bridge/channels.ts'
import type { FileDialogs } from '../../platform/dialogs.ts'
import type { AppWindow } from '../../platform/window/appWindow.ts'
import type { BridgeHost } from '../../platform/window/bridgeHost.ts'
import { newFolderIn } from '../ownFolders.ts'
import { saveWhereChosen } from '../storage/diskProblems.ts'

const SAVE_FILE_FILTERS = {
  json: { name: 'Brindlewick file', extension: 'json' },
  markdown: { name: 'Markdown document', extension: 'md' },
}

interface FileDialogOptions {
  bridge: BridgeHost
  dialogs: FileDialogs
  getMainWindow: () => AppWindow | null
}

interface PickFolderRequest {
  title?: string
  /** The name of a folder that the application will make in the chosen one. */
  makes?: string
}

interface SaveFileRequest {
  title?: string
  defaultName?: string
  contents: string
  fileType?: string
}

export function installFileDialogs({ bridge, dialogs, getMainWindow }: FileDialogOptions) {
  /** Where the person last chose something in this run. */
  let lastFolder: string | undefined
  /** The same for folders only: a recovery kit is saved elsewhere than libraries lie. */
  let lastPlace: string | undefined

  bridge.handle(PICK_FOLDER_CHANNEL, async (request) => {
    const { title, makes } = request as PickFolderRequest
    const chosen = await dialogs.chooseFolder({
      title: title || 'Choose a folder',
      startFolder: lastPlace,
    })
    if (chosen === null) return null
    lastFolder = dirname(chosen)
    lastPlace = makes ? chosen : lastFolder
    return makes ? newFolderIn(chosen, makes) : chosen
  })

  bridge.handle(SAVE_FILE_CHANNEL, async (request) => {
    const { title, defaultName, contents, fileType } = request as SaveFileRequest
    const filter = SAVE_FILE_FILTERS[fileType === 'markdown' ? 'markdown' : 'json']
    const name = defaultName || `file.${filter.extension}`
    const path = await dialogs.chooseSavePath({
      title: title || 'Save',
      startPath: lastFolder ? join(lastFolder, name) : name,
      fileType: filter,
    })
    if (path === null) return null
    lastFolder = dirname(path)
    saveWhereChosen(path, Buffer.from(String(contents)))
    return { path }
  })

  bridge.handle(REFOCUS_WINDOW_CHANNEL, async () => {
    const window = getMainWindow()
    if (window?.hasFocus()) await window.focus()
  })
}
