/*
 * Checks which entries the right-click menu of a web page shows, and in which order, for each kind
 * of place that was clicked. Each menu is turned into a list of short texts: a dash for a
 * separator, and parentheses around an entry that can't be chosen.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Guest } from '../../platform/window/guest.ts'
import type { MenuEntry } from '../../platform/window/menus.ts'
import { buildWebContextMenu } from './contextMenu.ts'

/**
 * Only the history is asked for while the menu is built. The steps themselves run when an entry is
 * chosen, which no case does.
 */
const page = {
  historySteps: async () => ({ canGoBack: true, canGoForward: false }),
} as unknown as Guest
const copy: MenuEntry = { label: 'Copy', choose() {} }
const STEPS = ['Back', '(Forward)', 'Reload']

for (const [where, usual, linkURL, expected] of [
  ['on the bare page', [], '', STEPS],
  ['on selected text', [copy], '', ['Copy', '-', ...STEPS]],
  ['on a mail link', [], 'mailto:a@a.example', STEPS],
  [
    'on selected text in a link',
    [copy],
    'https://a.example/',
    ['Copy', '-', 'Copy link', 'Open link in browser', '-', ...STEPS],
  ],
] as const) {
  test(`the menu ${where}`, async () => {
    const place = { usual: [...usual], copyText: async () => {}, openLink() {} }
    const entries = await buildWebContextMenu(page, { linkURL }, place)
    const labels = entries.map((entry) => {
      if (entry === 'separator') return '-'
      return entry.enabled === false ? `(${entry.label})` : entry.label
    })
    assert.deepEqual(labels, expected)
  })
}
