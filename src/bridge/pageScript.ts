/**
 * The script that runs in the interface's window before the page's own scripts. It travels as
 * text, so its functions may use only one another and the names of the channels.
 */

import {
  CHECK_FOR_UPDATES_CHANNEL,
  CLOSE_WINDOW_CHANNEL,
  DEEP_LINK_IPC_CHANNEL,
  DIAGNOSTICS_EMAIL_CHANNEL,
  DIAGNOSTICS_PREVIEW_CHANNEL,
  DIAGNOSTICS_SAVE_CHANNEL,
  DIAGNOSTICS_SHOW_CHANNEL,
  DOWNLOAD_UPDATE_CHANNEL,
  DOWNLOADS_RUNNING_CHANNEL,
  EXPORT_LIBRARY_CHANNEL,
  GET_UPDATE_STATE_CHANNEL,
  INSTALL_UPDATE_CHANNEL,
  PICK_FOLDER_CHANNEL,
  REFOCUS_WINDOW_CHANNEL,
  SAVE_FILE_CHANNEL,
  SETTINGS_SYNCED_IPC_CHANNEL,
  UPDATE_STATE_CHANNEL,
  WEB_ATTACH_CHANNEL,
  WEB_ATTACH_POPUP_CHANNEL,
  WEB_CLEAR_DATA_CHANNEL,
  WEB_FAVICON_CHANNEL,
  WEB_HISTORY_STEPS_CHANNEL,
  WEB_HOLDS_TYPED_CHANNEL,
  WEB_INPUT_CHANNEL,
  WEB_INSERT_TEXT_CHANNEL,
  WEB_LOOKS_CHANNEL,
  WEB_OPEN_IN_BROWSER_CHANNEL,
  WORD_LEARNED_CHANNEL,
} from './channels.ts'
import { tellOfContextMenu, wordAt } from './contextMenu.ts'
import { type Line, openLine } from './line.ts'
import { keepBrowserKeysQuiet, sendLinksOutside, tellOfFocus } from './pageGuards.ts'
import { drawMenu, drawMenus } from './pageMenu.ts'
import { scriptOf } from './script.ts'
import type { BrindleWickApi, UpdateState } from './types.ts'

export interface PageSetup {
  /** Only a page of this origin gets anything. */
  pageOrigin: string
  rendererToken: string
  apiPort: number
  apiOrigins: { calls: string; streams: string }
  developerTools: boolean
}

export function pageScript(setup: PageSetup): string {
  const functions = [
    startBridge,
    openLine,
    bridgeObject,
    isUpdateState,
    sendLinksOutside,
    keepBrowserKeysQuiet,
    tellOfFocus,
    tellOfContextMenu,
    wordAt,
    drawMenus,
    drawMenu,
  ]
  return scriptOf(functions, `startBridge(${JSON.stringify(setup)})`)
}

function startBridge(setup: PageSetup) {
  // The browser also runs this in frames inside the page, and wherever the window may be led.
  if (window !== window.top || location.origin !== setup.pageOrigin) return
  const line = openLine()
  Object.defineProperty(window, 'brindleWick', { value: bridgeObject(setup, line) })
  sendLinksOutside(line)
  keepBrowserKeysQuiet(setup.developerTools)
  tellOfFocus(line)
  tellOfContextMenu(line)
  drawMenus(line)
}

function bridgeObject(setup: PageSetup, { request, tell, listen }: Line): BrindleWickApi {
  let downloadsRunning = 0
  listen(DOWNLOADS_RUNNING_CHANNEL, (count) => {
    downloadsRunning = count as number
  })
  return {
    rendererToken: setup.rendererToken,
    apiPort: setup.apiPort,
    apiOrigins: setup.apiOrigins,
    diagnostics: {
      preview: () => request(DIAGNOSTICS_PREVIEW_CHANNEL),
      save: () => request(DIAGNOSTICS_SAVE_CHANNEL),
      showInFolder: () => request(DIAGNOSTICS_SHOW_CHANNEL),
      emailSupport: (service, fileName) => request(DIAGNOSTICS_EMAIL_CHANNEL, service, fileName),
    },
    updates: {
      getState: () => request(GET_UPDATE_STATE_CHANNEL),
      check: () => request(CHECK_FOR_UPDATES_CHANNEL),
      download: () => request(DOWNLOAD_UPDATE_CHANNEL),
      install: () => request(INSTALL_UPDATE_CHANNEL),
      onState: (callback) =>
        listen(UPDATE_STATE_CHANNEL, (state) => {
          if (isUpdateState(state)) callback(state)
        }),
    },
    web: {
      attach: (name, restored) => request(WEB_ATTACH_CHANNEL, name, restored),
      attachPopup: (openerId) => request(WEB_ATTACH_POPUP_CHANNEL, openerId),
      historySteps: (webContentsId) => request(WEB_HISTORY_STEPS_CHANNEL, webContentsId),
      holdsTyped: (webContentsId) => request(WEB_HOLDS_TYPED_CHANNEL, webContentsId),
      onLooks: (callback) => listen(WEB_LOOKS_CHANNEL, (looks) => callback(looks as never)),
      insertText: (webContentsId, text) =>
        request(WEB_INSERT_TEXT_CHANNEL, { webContentsId, text }),
      openInBrowser: (url) => request(WEB_OPEN_IN_BROWSER_CHANNEL, { url }),
      clearData: () => request(WEB_CLEAR_DATA_CHANNEL),
      favicon: (webContentsId, url) => request(WEB_FAVICON_CHANNEL, { webContentsId, url }),
      onInput: (callback) => listen(WEB_INPUT_CHANNEL, (id) => callback(id as never)),
    },
    onDeepLink: (callback) => listen(DEEP_LINK_IPC_CHANNEL, (target) => callback(target as never)),
    onSettingsSynced: (callback) => listen(SETTINGS_SYNCED_IPC_CHANNEL, () => callback()),
    onWordLearned: (callback) => listen(WORD_LEARNED_CHANNEL, (word) => callback(word as never)),
    pickFolder: (title, makes) => request(PICK_FOLDER_CHANNEL, { title, makes }),
    saveFile: (title, defaultName, contents, fileType) =>
      request(SAVE_FILE_CHANNEL, { title, defaultName, contents, fileType }),
    exportLibrary: (defaultName, libraryId) =>
      request(EXPORT_LIBRARY_CHANNEL, defaultName, libraryId),
    get downloadsRunning() {
      return downloadsRunning
    },
    refocusWindow: () => tell(REFOCUS_WINDOW_CHANNEL),
    closeWindow: () => tell(CLOSE_WINDOW_CHANNEL),
  }
}

function isUpdateState(value: unknown): value is UpdateState {
  if (typeof value !== 'object' || value === null) return false
  const state = value as Record<string, unknown>
  switch (state.status) {
    case 'off':
    case 'idle':
    case 'checking':
    case 'up-to-date':
      return true
    case 'available':
      return typeof state.version === 'string'
    case 'downloading':
      return typeof state.version === 'string' && typeof state.percent === 'number'
    case 'ready':
      return typeof state.version === 'string' && typeof state.installsOnClose === 'boolean'
    case 'error':
      return typeof state.message === 'string'
    default:
      return false
  }
}
