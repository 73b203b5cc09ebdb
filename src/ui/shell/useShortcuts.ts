import { useEffect, useEffectEvent } from 'react'
import {
  comboFromEvent,
  isShortcutVisible,
  resolveAction,
  type ShortcutId,
  shortcutDef,
} from '../../shared/settings/shortcuts.ts'
import { ASSIST_ATTRIBUTE, ASSIST_EVENT } from '../foundation/assistShortcut.ts'
import { isEditableTarget, isForField } from '../foundation/controls/fieldKeys.ts'
import { belongsToLayer, closeOffers, isComposing } from '../foundation/controls/openLayers.ts'
import { isForShortcut, noteShortcutPress } from '../foundation/controls/shortcutPress.ts'
import {
  MARKDOWN_FORMAT_ATTRIBUTE,
  MARKDOWN_FORMAT_EVENT,
  type MarkdownFormat,
} from '../foundation/markdownFormat.ts'
import { isMac } from '../foundation/platform.ts'
import { FOCUS_SEARCH_INPUT_ID, type ScreenHandle } from '../foundation/state/screens.ts'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { callScreen } from '../foundation/state/useScreen.ts'
import { useSettings } from '../foundation/state/useSettings.tsx'
import type { ScreenShortcut } from './screenList.ts'
import { typeOnInText } from './typingOn.ts'

type Formatting = Extract<ShortcutId, `format${string}`>
type Otherwise = ScreenShortcut | Formatting | 'aiAssist' | 'cancelEdit' | 'focusSearch'

const SCREEN_ACTIONS: Partial<Record<ShortcutId, keyof ScreenHandle>> = {
  newItem: 'createNew',
  deleteItem: 'deleteCurrent',
  copyToClipboard: 'copyCurrent',
  save: 'save',
  undo: 'undo',
  redo: 'redo',
} satisfies Record<Exclude<ShortcutId, Otherwise>, keyof ScreenHandle>

const FORMATS: Partial<Record<ShortcutId, MarkdownFormat>> = {
  formatBold: 'bold',
  formatItalic: 'italic',
  formatLink: 'link',
} satisfies Record<Formatting, MarkdownFormat>

/** Answers the keyboard shortcuts, wherever in the window the keys are pressed. */
export function useShortcuts() {
  const { customShortcuts, features } = useSettings().settings
  const { screens, screen: currentScreen, handleNavigate } = useNavigation()

  function shortcutOf(event: KeyboardEvent): ShortcutId | null {
    const id = resolveAction(event, customShortcuts, isMac)
    const isMeant = id && isShortcutVisible(id, features) && !isComposing(event)
    return isMeant && !copiesSelected(event) ? id : null
  }

  const noteKey = useEffectEvent((event: KeyboardEvent) => {
    const id = shortcutOf(event)
    noteShortcutPress(id && actsOnTyping(id, event) ? event : null)
  })

  const answerKey = useEffectEvent((event: KeyboardEvent) => {
    const id = shortcutOf(event)
    if (!id) {
      typeOnInText(event)
      return selectClickedText(event)
    }
    // Held down, it would go on in what the first press has opened or uncovered.
    if (event.repeat && id !== 'undo' && id !== 'redo') return keepFromBrowser(event)
    const format = FORMATS[id]
    if (format) return sendToEditor(event, MARKDOWN_FORMAT_ATTRIBUTE, MARKDOWN_FORMAT_EVENT, format)
    if (id === 'aiAssist') return sendToEditor(event, ASSIST_ATTRIBUTE, ASSIST_EVENT)
    // Within the search, too, and above what it has found.
    if (id === 'focusSearch' && event.target === searchField()) return act(id, event)
    if (id === 'save') closeOffers()
    if ((id === 'save' && saveAround()) || belongsToLayer(event)) return keepFromBrowser(event)
    if (!shortcutDef(id).allowWhileEditing && isEditableTarget(event.target)) return
    act(id, event)
  })

  function act(id: ShortcutId, event: KeyboardEvent) {
    const screen = screens.find(({ shortcut }) => shortcut === id)
    const action = SCREEN_ACTIONS[id]
    if (screen) {
      event.preventDefault()
      // From a link of the sidebar too, the keyboard goes on in the new screen. And there are fields
      // that save what was typed when they are left.
      if (screen.id !== currentScreen) (focusedLink() ?? focusedText())?.blur()
      handleNavigate(screen.id)
    } else if (id === 'cancelEdit') {
      // Escape keeps its usual effect. Where it closes nothing, it leads out of a text, so that the
      // other shortcuts work.
      const isAnswered = callScreen(currentScreen, 'cancelEdit')
      const text = focusedText()
      // An editor of formatted text prevents the default of each Escape.
      const isTaken = event.defaultPrevented && !text?.isContentEditable
      if (!isAnswered && !isTaken) text?.blur()
      if (event.key !== 'Escape') event.preventDefault()
    } else if (action) {
      event.preventDefault()
      callScreen(currentScreen, action)
    } else if (id === 'focusSearch') {
      event.preventDefault()
      searchField()?.focus()
      searchField()?.select() // what is typed now replaces the last search
    }
  }

  useEffect(() => {
    const on = new AbortController()
    window.addEventListener('keydown', noteKey, { capture: true, signal: on.signal })
    window.addEventListener('keydown', answerKey, { signal: on.signal })
    window.addEventListener('pointerdown', noteClickedText, { capture: true, signal: on.signal })
    return () => on.abort()
  }, [])
}

/** Whether a shortcut does something with this key press where the person types. */
function actsOnTyping(id: ShortcutId, { key }: KeyboardEvent): boolean {
  // Escape is first for what the text itself has open.
  if (!shortcutDef(id).allowWhileEditing || key === 'Escape') return false
  if (id === 'aiAssist') return focusedEditor(ASSIST_ATTRIBUTE) !== null
  return !FORMATS[id] || focusedEditor(MARKDOWN_FORMAT_ATTRIBUTE) !== null
}

/** The keys for "copy" do that wherever something is selected. */
function copiesSelected(event: KeyboardEvent): boolean {
  return comboFromEvent(event, isMac) === 'Ctrl+C' && Boolean(getSelection()?.toString())
}

/** The text that the last click was in. The browser forgets it when the text was selected already. */
let clickedText: Element | null = null

function noteClickedText({ target }: Event) {
  clickedText = target instanceof Element ? target.closest('.markdown-text, pre') : null
}

/** Ctrl+A would mark every word in the window: it takes the text that was clicked, or nothing. */
function selectClickedText(event: KeyboardEvent) {
  if (comboFromEvent(event, isMac) !== 'Ctrl+A') return
  if (event.defaultPrevented || isForField(event)) return
  event.preventDefault()
  if (clickedText) getSelection()?.selectAllChildren(clickedText)
}

/** What is open above the screen keeps a shortcut from acting; the browser has nothing to add. */
function keepFromBrowser(event: KeyboardEvent) {
  const hasOtherUse = event.key === 'Escape' || isForField(event)
  if (!hasOtherUse || isForShortcut(event)) event.preventDefault()
}

/** What is written in a dialog, or in a small form within the screen's, is saved by itself. */
function saveAround(): boolean {
  const around = document.activeElement?.closest(':is([role=dialog], form):has([data-saves])')
  const button = around?.querySelector<HTMLButtonElement>('[data-saves]')
  if (!button) return false
  // Not by its button, which may be disabled: a form leads to what it lacks.
  if (button.form) button.form.requestSubmit()
  else button.click()
  return true
}

function focusedLink(): HTMLElement | null {
  return document.querySelector('nav :focus')
}

function focusedText(): HTMLElement | null {
  const focused = document.activeElement
  return focused instanceof HTMLElement && isEditableTarget(focused) ? focused : null
}

/** Not that of a screen which has only stayed mounted. */
function searchField(): HTMLInputElement | null {
  return document.querySelector(`#${FOCUS_SEARCH_INPUT_ID}:not([inert] *)`)
}

/** To the editor that has the focus, also in a dialog. */
function sendToEditor(event: KeyboardEvent, attribute: string, name: string, detail?: unknown) {
  const editor = focusedEditor(attribute)
  if (!editor) return
  event.preventDefault()
  editor.dispatchEvent(new CustomEvent(name, { detail }))
}

function focusedEditor(attribute: string): Element | null {
  return document.activeElement?.closest(`[${attribute}]`) ?? null
}
