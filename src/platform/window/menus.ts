/** Right-click menus: what was clicked on, and what the menu then offers. */

import { SHOW_MENU_CHANNEL } from '../../bridge/channels.ts'
import type { ClickedPlace } from '../../bridge/contextMenu.ts'
import type { ShownMenu } from '../../bridge/pageMenu.ts'
import type { Push } from './bridgeHost.ts'
import type { Spelling } from './spelling.ts'

export interface ContextMenuParams {
  /** Empty when there is none under the pointer, or spell checking is off. */
  misspelledWord: string
  dictionarySuggestions: string[]
  /** Whether the place takes typed text. */
  isEditable: boolean
  editFlags: { canCut: boolean; canCopy: boolean; canPaste: boolean; canSelectAll: boolean }
  selectionText: string
  /** The address of the link under the pointer; empty when there is none. */
  linkURL: string
}

export type MenuEntry =
  { label: string; enabled?: boolean; choose(): void | Promise<void> } | 'separator'

export type EditCommand = 'cut' | 'copy' | 'paste' | 'selectAll' | 'undo' | 'redo'

/** The page that was clicked: the window's own or that of a web tab. */
export interface PageContents {
  edit(command: EditCommand): Promise<void>
  /** Puts another word in the place of the misspelled one that was last clicked. */
  replaceMisspelling(word: string): Promise<void>
}

export type Menu = MenuEntry[] | Promise<MenuEntry[]>

/** The web tab that was clicked. */
interface ClickedTab {
  id: number
  /** The window gives the focus back to the tab, which has to pass it on to the frame that had it. */
  returnFocus(): Promise<void>
}

/** Shows one menu at a time, drawn by the window's page. */
export class ContextMenus {
  readonly #push: Push
  readonly #spelling: Spelling | undefined
  #shown: MenuEntry[] = []
  #tab: ClickedTab | undefined

  constructor(push: Push, spelling?: Spelling) {
    this.#push = push
    this.#spelling = spelling
  }

  async open(place: ClickedPlace, build: (params: ContextMenuParams) => Menu, tab?: ClickedTab) {
    const { x, y, word, ...clicked } = place
    const suggestions = await this.#spelling?.suggestionsFor(word)
    this.#shown = await build({
      ...clicked,
      misspelledWord: suggestions ? word : '',
      dictionarySuggestions: suggestions ?? [],
    })
    this.#tab = tab
    if (this.#shown.length === 0) return
    const entries = this.#shown.map((entry) =>
      entry === 'separator' ? entry : { label: entry.label, enabled: entry.enabled ?? true },
    )
    const menu: ShownMenu = { x, y, webContentsId: tab?.id, entries }
    this.#push(SHOW_MENU_CHANNEL, menu)
  }

  /** Null: the person closed the menu. */
  async choose(index: number | null) {
    await this.#tab?.returnFocus()
    const entry = index === null ? undefined : this.#shown[index]
    if (entry && entry !== 'separator') await entry.choose()
  }
}
