import assert from 'node:assert/strict'
import { test } from 'node:test'
import { allFeatures } from '../../../shared/settings/features.ts'
import { SETTINGS_PANES } from './panes.ts'
import { searchSettings } from './searchSettings.ts'
import { SETTINGS } from './settingsIndex.ts'
import { targetFor } from './settingsTarget.ts'

test('each setting stands once, on a tab that its pane has', () => {
  assert.equal(new Set(SETTINGS.map(({ id }) => id)).size, SETTINGS.length)
  for (const { id, tabs = [], rows } of SETTINGS_PANES) {
    const tabIds: (string | undefined)[] = tabs.length > 0 ? tabs.map(({ id }) => id) : [undefined]
    for (const row of rows) assert.ok(tabIds.includes(row.tab), `${id}: ${row.id}`)
  }
})

/** Those that are found first. */
for (const [query, ...expected] of [
  ['dark', 'theme'],
  ['theme dark', 'theme'], // in different texts
  ['whats PROTECTED', 'protection'],
  ['Web tabs', 'feature-webTabs'],
  ['typos', 'spellcheck'],
  ['hotkeys', 'keyboard-shortcuts'],
  ['start page', 'feature-home'],
  ['pack', 'home-exclude-packs', 'block-packs'], // in the label of both
  ['lock', 'app-lock'], // not in "block"
  ['block header', 'header-marker'],
  ['  ?! '],
  ['no such thing'],
] as const) {
  test(`searchSettings: "${query}"`, () => {
    const found = searchSettings(query).map(({ id }) => id)
    assert.deepEqual(found.slice(0, expected.length || 1), expected)
  })
}

test('a setting whose feature is off is found at the switch of that feature', () => {
  const features = { ...allFeatures(true), home: false, chat: false }
  assert.deepEqual(targetFor('comments-expanded', features), {
    pane: 'features',
    section: 'comments-expanded',
  })
  assert.deepEqual(targetFor('home-grid', features), {
    pane: 'features',
    section: 'feature-home',
    note: 'Turn on Home dashboard to use this.',
  })
  assert.equal(targetFor('feature-webTabs', features).note, 'Turn on Chat to use this.')
})
