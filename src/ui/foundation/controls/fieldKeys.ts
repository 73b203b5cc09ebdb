import { comboFromEvent } from '../../../shared/settings/shortcuts.ts'
import { isMac } from '../platform.ts'

const INPUTS_WITHOUT_TEXT = ['button', 'checkbox', 'color', 'file', 'radio', 'range', 'submit']

export function isEditableTarget(target: EventTarget | null): boolean {
  if (target instanceof HTMLInputElement) return !INPUTS_WITHOUT_TEXT.includes(target.type)
  if (target instanceof HTMLTextAreaElement) return true
  return target instanceof HTMLElement && target.isContentEditable
}

const EDITING_KEYS =
  /^Ctrl\+([ABCIXY]|(Shift\+)?([VZ]|Arrow(Left|Right|Up|Down)|Backspace|Delete|Home|End|Enter))$/

/** Whether the control that has the focus needs a key for itself: to type, to edit, to move. */
export function isForField(event: KeyboardEvent): boolean {
  const { key, ctrlKey, metaKey, altKey } = event
  // "AltGr" counts as Ctrl and Alt together, and types letters.
  const isCommand = (ctrlKey || metaKey) && !altKey
  if (!isCommand) return !/^F\d/.test(key)
  return EDITING_KEYS.test(comboFromEvent(event, isMac) ?? '') && isEditableTarget(event.target)
}
