/**
 * The keyboard shortcuts, and the key combinations by which the person may replace
 * theirs: the modifiers in the order Ctrl, Shift, Alt, then the key, as in
 * "Ctrl+Shift+A". "Ctrl" stands for the Control key and for the Mac's Command key.
 */
import { type FeatureId, type FeatureSwitches, isFeatureOn } from './features.ts'

type ShortcutCategory = 'Navigation' | 'Actions' | 'Editing'

// When two shortcuts end up with the same combination, the earlier one has it.
export const SHORTCUT_DEFS = [
  shortcut('goHome', 'Go to Home', 'Navigation', 'Ctrl+8'),
  shortcut('goBlocks', 'Go to Blocks', 'Navigation', 'Ctrl+1'),
  shortcut('goCanvas', 'Go to Canvas', 'Navigation', 'Ctrl+2'),
  shortcut('goPrompts', 'Go to Prompts', 'Navigation', 'Ctrl+3'),
  shortcut('goExplorer', 'Go to Explorer', 'Navigation', 'Ctrl+4'),
  shortcut('goChat', 'Go to Chat', 'Navigation', 'Ctrl+9'),
  shortcut('goVariables', 'Go to Variables', 'Navigation', 'Ctrl+5'),
  shortcut('goArchive', 'Go to Archive', 'Navigation', 'Ctrl+6'),
  shortcut('goSettings', 'Go to Settings', 'Navigation', 'Ctrl+7'),
  shortcut('goHelp', 'Go to Help', 'Navigation', 'F1', 'while editing'),
  shortcut('newItem', 'New item', 'Actions', 'Ctrl+N'),
  shortcut('focusSearch', 'Find', 'Actions', 'Ctrl+F'),
  shortcut('deleteItem', 'Delete', 'Actions', 'Delete'),
  shortcut('copyToClipboard', 'Copy to Clipboard', 'Actions', 'Ctrl+Shift+C'),
  shortcut('save', 'Save', 'Editing', 'Ctrl+S', 'while editing'),
  shortcut('cancelEdit', 'Cancel / Close', 'Editing', 'Escape', 'while editing'),
  shortcut('undo', 'Undo (Canvas)', 'Editing', 'Ctrl+Z'),
  shortcut('redo', 'Redo (Canvas)', 'Editing', 'Ctrl+Shift+Z'),
  shortcut('aiAssist', 'AI assist', 'Editing', 'Ctrl+Shift+A', 'while editing'),
  shortcut('formatBold', 'Bold (Markdown editor)', 'Editing', 'Ctrl+B', 'while editing'),
  shortcut('formatItalic', 'Italic (Markdown editor)', 'Editing', 'Ctrl+I', 'while editing'),
  shortcut('formatLink', 'Link (Markdown editor)', 'Editing', 'Ctrl+K', 'while editing'),
]

type ShortcutDef = (typeof SHORTCUT_DEFS)[number]
export type ShortcutId = ShortcutDef['id']
/** The setting `customShortcuts`: combinations by shortcut id. Ids of no shortcut are ignored. */
export type CustomShortcuts = Record<string, string>

/** Combinations that always work, unless a shortcut has been bound to them. */
const FIXED_ALIASES = new Map<string, ShortcutId>([['Ctrl+Y', 'redo']])

const SHORTCUT_FEATURE_GATE: Partial<Record<ShortcutId, FeatureId>> = {
  goHome: 'home',
  goVariables: 'variables',
  goChat: 'chat',
  aiAssist: 'aiAssist',
}

/** Keys that mean nothing until another one follows; "Dead" is an accent. */
const MODIFIER_KEYS = ['Control', 'Shift', 'Alt', 'AltGraph', 'Meta', 'Dead']

/** Alone they move about, choose and press: no shortcut may take them away from the keyboard. */
const KEYS_TO_MOVE = ['Tab', 'Enter', ' ', 'ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight']

export type KeyPress = {
  key: string
  /** The key's place, by what an American keyboard has there. */
  code: string
  ctrlKey: boolean
  metaKey: boolean
  shiftKey: boolean
  altKey: boolean
}

/** The combination of a key press; null for a modifier key pressed alone. */
export function comboFromEvent(event: KeyPress, onMac: boolean): string | null {
  if (MODIFIER_KEYS.includes(event.key)) return null
  const parts = []
  if (event.ctrlKey || event.metaKey) parts.push('Ctrl')
  if (event.shiftKey) parts.push('Shift')
  if (event.altKey) parts.push('Alt')
  parts.push(keyName(latinKey(event), onMac))
  return parts.join('+')
}

/** Whether a combination is needed to get about, and can be no shortcut. */
export function isForMoving(combo: string): boolean {
  return KEYS_TO_MOVE.includes(combo.replace(/^Shift\+/, ''))
}

/** The shortcut that a key press means, or null. */
export function resolveAction(
  event: KeyPress,
  custom: CustomShortcuts,
  onMac: boolean,
): ShortcutId | null {
  const combo = comboFromEvent(event, onMac)
  if (combo === null) return null
  const bound = SHORTCUT_DEFS.find(({ id }) => effectiveCombo(id, custom) === combo)
  return bound?.id ?? FIXED_ALIASES.get(combo) ?? null
}

export function effectiveCombo(id: ShortcutId, custom: CustomShortcuts): string {
  const isOwn = Object.hasOwn(custom, id) && !isForMoving(custom[id])
  return isOwn ? custom[id] : shortcutDef(id).defaultCombo
}

/** The shortcut, other than the one being changed, that already has a combination. */
export function findComboOwner(
  combo: string,
  custom: CustomShortcuts,
  changingId: ShortcutId,
): ShortcutDef | null {
  const others = SHORTCUT_DEFS.filter(({ id }) => id !== changingId)
  const owner = others.find(({ id }) => effectiveCombo(id, custom) === combo)
  return owner ?? others.find(({ id }) => id === FIXED_ALIASES.get(combo)) ?? null
}

export function displayCombo(combo: string, onMac: boolean): string {
  if (!onMac) return combo
  const names: Record<string, string> = { Ctrl: '⌘', Alt: 'Option' }
  return combo
    .split('+')
    .map((part) => names[part] ?? part)
    .join('+')
}

export function shortcutDef(id: ShortcutId): ShortcutDef {
  return SHORTCUT_DEFS.find((def) => def.id === id)!
}

export function isShortcutVisible(id: ShortcutId, features: FeatureSwitches): boolean {
  const feature = SHORTCUT_FEATURE_GATE[id]
  return feature === undefined || isFeatureOn(features, feature)
}

/**
 * With Ctrl held, a letter of another script is the Latin one of its key, and the row of digits
 * counts as such also where it types digits only with Shift.
 */
function latinKey({ key, code, ctrlKey, metaKey, shiftKey }: KeyPress): string {
  if (!ctrlKey && !metaKey) return key
  if (/^(?!\p{Script=Latin})\p{L}$/u.test(key)) return /^Key(.)$/.exec(code)?.[1] ?? key
  return (!shiftKey && /^Digit(.)$/.exec(code)?.[1]) || key
}

function keyName(key: string, onMac: boolean): string {
  if (key.length === 1) return key.toUpperCase()
  // The Mac's delete key reports itself as Backspace.
  return onMac && key === 'Backspace' ? 'Delete' : key
}

/** One marked 'while editing' also acts while the key press comes from a place where text is typed. */
function shortcut<Id extends string>(
  id: Id,
  label: string,
  category: ShortcutCategory,
  defaultCombo: string,
  whileEditing?: 'while editing',
) {
  return { id, label, category, defaultCombo, allowWhileEditing: whileEditing !== undefined }
}
