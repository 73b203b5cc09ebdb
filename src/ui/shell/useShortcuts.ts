import { useEffect, useEffectEvent } from 'react'
import {
  isShortcutVisible,
  resolveAction,
  type ShortcutId,
  shortcutDef,
} from '../../shared/settings/shortcuts.ts'
import { belongsToLayer, isComposing } from '../foundation/controls/openLayers.ts'
import {
  MARKDOWN_FORMAT_ATTRIBUTE,
  MARKDOWN_FORMAT_EVENT,
  type MarkdownFormat,
} from '../foundation/markdownFormat.ts'
import { isMac } from '../foundation/platform.ts'
import {
  FOCUS_SEARCH_INPUT_ID,
  type ScreenHandle,
  type ScreenId,
} from '../foundation/state/screens.ts'
import { useHandleSlot, useNavigation } from '../foundation/state/useNavigation.tsx'
import { useSettings } from '../foundation/state/useSettings.tsx'

const NAV_TARGETS: Partial<Record<ShortcutId, ScreenId>> = {
  goHome: 'home',
  goBlocks: 'blocks',
  goExplorer: 'explorer',
  goArchive: 'archive',
}

const SCREEN_ACTIONS: Partial<Record<ShortcutId, Exclude<keyof ScreenHandle, 'guardNavigation'>>> =
  {
    newItem: 'createNew',
    deleteItem: 'deleteCurrent',
    copyToClipboard: 'copyCurrent',
    save: 'save',
    cancelEdit: 'cancelEdit',
  }

const FORMATS: Partial<Record<ShortcutId, MarkdownFormat>> = {
  formatBold: 'bold',
  formatItalic: 'italic',
  formatLink: 'link',
}

/** Answers the keyboard shortcuts, wherever in the window the keys are pressed. */
export function useShortcuts() {
  const { settings } = useSettings()
  const { screen: currentScreen, handleNavigate } = useNavigation()
  const handle = useHandleSlot()

  const answerKey = useEffectEvent((event: KeyboardEvent) => {
    const id = resolveAction(event, settings.customShortcuts, isMac)
    if (!id || isComposing(event)) return
    if (!shortcutDef(id).allowWhileEditing && isEditableTarget(event.target)) return
    // An editor in a dialog takes its formats; all else waits until the dialog is closed.
    const format = FORMATS[id]
    if (format) sendFormat(format, event)
    else if (!belongsToLayer(event)) act(id, event)
  })

  function act(id: ShortcutId, event: KeyboardEvent) {
    const screen = NAV_TARGETS[id]
    const action = SCREEN_ACTIONS[id]
    if (screen) {
      if (!isShortcutVisible(id, settings.features)) return
      event.preventDefault()
      // From a link of the sidebar too, the keyboard goes on in the new screen.
      if (screen !== currentScreen) focusedLink()?.blur()
      handleNavigate(screen)
    } else if (action) {
      // Escape keeps its usual effect.
      if (id !== 'cancelEdit') event.preventDefault()
      handle.current?.[action]?.()
    } else if (id === 'focusSearch') {
      event.preventDefault()
      document.getElementById(FOCUS_SEARCH_INPUT_ID)?.focus()
    }
  }

  useEffect(() => {
    window.addEventListener('keydown', answerKey)
    return () => window.removeEventListener('keydown', answerKey)
  }, [])
}

function focusedLink(): HTMLElement | null {
  return document.querySelector('nav :focus')
}

function sendFormat(format: MarkdownFormat, event: KeyboardEvent) {
  const editor = document.activeElement?.closest(`[${MARKDOWN_FORMAT_ATTRIBUTE}]`)
  if (!editor) return
  event.preventDefault()
  editor.dispatchEvent(new CustomEvent(MARKDOWN_FORMAT_EVENT, { detail: format }))
}

const INPUTS_WITHOUT_TEXT = ['button', 'checkbox', 'color', 'file', 'radio', 'range', 'submit']

function isEditableTarget(target: EventTarget | null): boolean {
  if (target instanceof HTMLInputElement) return !INPUTS_WITHOUT_TEXT.includes(target.type)
  if (target instanceof HTMLTextAreaElement) return true
  return target instanceof HTMLElement && target.isContentEditable
}
