/*
 * Puts a right-click menu together from two parts: entries for a misspelled word, then entries for
 * editing or copying. Building it changes nothing; each entry carries a function that calls the
 * page or the dictionary once it is chosen. Either part may be empty.
 */
import type {
  ContextMenuParams,
  EditCommand,
  MenuEntry,
  PageContents,
} from '../../platform/window/menus.ts'
import type { Spelling } from '../../platform/window/spelling.ts'

/** The right-click menu of the window's own page; nothing to offer means no menu. */
export function buildContextMenu(
  page: PageContents,
  params: ContextMenuParams,
  spelling: Pick<Spelling, 'learn'>,
): MenuEntry[] {
  return [...spellingEntries(page, params, spelling), ...editEntries(page, params)]
}

function spellingEntries(
  page: PageContents,
  { misspelledWord, dictionarySuggestions }: ContextMenuParams,
  spelling: Pick<Spelling, 'learn'>,
): MenuEntry[] {
  // The separator belongs to this part, so a menu without a misspelled word doesn't begin with
  // one.
  if (!misspelledWord) return []
  const suggestions = dictionarySuggestions.map((word) => ({
    label: word,
    choose: () => page.replaceMisspelling(word),
  }))
  // Takes the place of the suggestions when there are none; the word can still be added to the
  // dictionary.
  const none = { label: 'No spelling suggestions', enabled: false, choose() {} }
  return [
    ...(suggestions.length > 0 ? suggestions : [none]),
    { label: 'Add to dictionary', choose: () => spelling.learn(misspelledWord) },
    'separator',
  ]
}

function editEntries(
  page: PageContents,
  { isEditable, editFlags, selectionText }: ContextMenuParams,
): MenuEntry[] {
  const entry = (label: string, command: EditCommand, enabled = true): MenuEntry => ({
    label,
    enabled,
    choose: () => page.edit(command),
  })
  if (isEditable) {
    return [
      entry('Cut', 'cut', editFlags.canCut),
      entry('Copy', 'copy', editFlags.canCopy),
      entry('Paste', 'paste', editFlags.canPaste),
      'separator',
      entry('Select All', 'selectAll', editFlags.canSelectAll),
    ]
  }
  // Outside a field the flags aren't asked: selected text is enough for an enabled "Copy".
  return selectionText ? [entry('Copy', 'copy')] : []
}
