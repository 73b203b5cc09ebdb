/**
 * What the interface's page and the back end say to each other beside HTTP.
 * The page finds it as `window.brindleWick`; it is absent when the page runs in an ordinary browser.
 */
export interface BrindleWickApi {
  /** The token of this launch; empty when the page may not have it. */
  readonly rendererToken: string
  /** The port of the local API on plain HTTP. */
  readonly apiPort?: number
  /**
   * Where this page sends its calls and its event streams: `http:` or `https:`, host and port.
   * The application's own window may only speak TLS, and streams have a port of their own,
   * since six open ones would keep every other call waiting.
   */
  readonly apiOrigins?: { readonly calls: string; readonly streams: string }
  readonly diagnostics: {
    preview(): Promise<DiagnosticsFiles>
    save(): Promise<SavedDiagnostics | null>
    showInFolder(): Promise<boolean>
    emailSupport(service: string, fileName: string): Promise<void>
  }
  readonly updates: {
    getState(): Promise<UpdateState>
    check(): Promise<UpdateState>
    download(): Promise<UpdateState>
    install(): Promise<void>
    onState(callback: (state: UpdateState) => void): Unsubscribe
  }
  /** The pages of web tabs, which `webView.ts` shows. */
  readonly web: {
    /** Puts our rules into the empty page `about:blank#name`, and gives its id. */
    attach(name: string, restored?: string): Promise<number>
    /** The same for the next window that a page asked for; 0 when it has none, null when it may not. */
    attachPopup(openerId: number): Promise<number | null>
    historySteps(webContentsId: number): Promise<HistorySteps>
    /** Whether the page would ask before it is left. */
    holdsTyped(webContentsId: number): Promise<boolean>
    onLooks(callback: (looks: WebPageLooks) => void): Unsubscribe
    /** The clipboard gets the text too, whether or not the page's focused field takes it. */
    insertText(webContentsId: number, text: string): Promise<InsertedText>
    openInBrowser(url: string): Promise<void>
    /** Signs the person out of every site; the open pages are the caller's to reload. */
    clearData(): Promise<void>
    /** An icon of the page as a `data:` address; null when there is none to be had. */
    favicon(webContentsId: number, url: string): Promise<string | null>
    /** The person clicked, typed or scrolled in that page; told once a second at most. */
    onInput(callback: (webContentsId: number) => void): Unsubscribe
  }
  onDeepLink(callback: (target: DeepLinkTarget) => void): Unsubscribe
  onSettingsSynced(callback: () => void): Unsubscribe
  /** The person added a word to the dictionary. */
  onWordLearned(callback: (word: string) => void): Unsubscribe
  pickFolder(title: string, makes?: string): Promise<string | null>
  saveFile(
    title: string,
    defaultName: string,
    contents: string,
    fileType: 'json' | 'markdown',
  ): Promise<{ path: string } | null>
  /**
   * Writes a library as one file, the personal one if none is named. The person says where; null
   * when they cancel.
   */
  exportLibrary(defaultName: string, libraryId?: string): Promise<{ fileName: string } | null>
  /** How many files are being downloaded. What isn't saved when the window closes is lost. */
  readonly downloadsRunning: number
  refocusWindow(): void
  /** Closes the window without asking the page again: for when it has asked the person. */
  closeWindow(): void
}

type Unsubscribe = () => void

/** What a web tab shows of its page. */
export interface WebPageLooks {
  webContentsId: number
  title: string
  /** The address of its icon. */
  icon: string
}

export interface InsertedText {
  inserted: boolean
  /** The field would have kept the beginning only. */
  isTooLong?: true
}

export type WebStep = 'back' | 'forward' | 'reload'

export interface HistorySteps {
  canGoBack: boolean
  canGoForward: boolean
}

export interface DeepLinkTarget {
  kind: 'prompt' | 'block'
  id: string
}

export interface DiagnosticsFiles {
  fileName: string
  files: { name: string; text: string }[]
}

export interface SavedDiagnostics {
  path: string
  fileName: string
}

export type UpdateState =
  | { status: 'off' | 'idle' | 'checking' | 'up-to-date' }
  | { status: 'available'; version: string }
  | { status: 'downloading'; version: string; percent: number }
  /** `problem`: it couldn't be installed last time. */
  | { status: 'ready'; version: string; installsOnClose: boolean; problem?: string }
  | { status: 'error'; message: string }

declare global {
  interface Window {
    readonly brindleWick?: BrindleWickApi
  }
}
