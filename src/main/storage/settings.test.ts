import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import type { AiSettings } from '../../shared/ai/providers.ts'
import { AppSettingsPatchSchema } from '../../shared/schemas/settings.ts'
import { type AppSettings, DEFAULT_SETTINGS } from '../../shared/settings/defaults.ts'
import { DEFAULT_BLOCK_TYPES } from '../../shared/text/categories.ts'
import {
  clearRuntimeValueHistory,
  getRuntimeValueHistory,
  rememberRuntimeValues,
} from '../library/variables/runtimeValues.ts'
import { listWebHistory, recordWebVisit } from '../web/webHistory.ts'
import { ensureConfig, getConfig, updateConfig } from './config.ts'
import { getDb } from './database.ts'
import { APP_LOCK_HASH_KEY, readSetting, writeSetting } from './settingRows.ts'
import {
  getSettings,
  InvalidSettingsKeyError,
  onSettingsSaved,
  onSettingsSynced,
  pickAllowedSettings,
  readBlockFormat,
  readExternalAccess,
  readPreferenceSource,
  settingsSynced,
  updateSettings,
} from './settings.ts'
import { openTestLibrary } from './testLibrary.ts'
import { withTransaction } from './transactions.ts'

test('a new library has every setting at its default, in order', (t) => {
  openTestLibrary(t)
  assert.equal(JSON.stringify(getSettings()), JSON.stringify(DEFAULT_SETTINGS))
})

for (const [key, stored, expected] of [
  ['theme', 'pink', 'system'],
  ['hiddenColumns', ['tags', 3], []],
  ['recentDays', 0, 30],
  ['autoLockMinutes', null, null],
  ['homeGridColumns', 9, 5],
  ['homeExcludePacks', 1, false],
  ['blockHeaderMarker', ' === ', '==='],
  ['blockHeaderMarker', '-', '-'],
  ['localModelIdleMinutes', null, null],
  ['localModelIdleMinutes', 15, 10],
  ['webHistoryDays', 0, 0],
  ['webHistoryDays', 366, 30],
  ['localModelChoice', '../x', null],
  ['localModelChoice', 'a..b', null],
  ['localModelChoice', 'qwen3.5-2b', 'qwen3.5-2b'],
  [
    'localModelLicence',
    { licence: 'MIT', modelName: 'a', modelVersion: 1.5, acceptedAt: '' },
    null,
  ],
  ['homeWidgets', [null, { type: 'clock' }], []],
  ['chatLocalTools', { delete: true, other: true, find: 'no' }, { delete: true }],
] as const) {
  test(`${key} stored as ${JSON.stringify(stored)} reads ${JSON.stringify(expected)}`, (t) => {
    openTestLibrary(t)
    writeSetting(key, stored)
    assert.deepEqual(getSettings()[key], expected)
  })
}

test('AI settings are completed and their model names cleaned', (t) => {
  openTestLibrary(t)
  writeSetting('ai', {
    defaultProvider: 'someone',
    models: { openai: ' big ', google: ' ', other: 'x' },
    extraModels: { xai: [' a ', 'a', '', 3, 'x'.repeat(250)], local: ['b'] },
    noticeAcknowledged: true, // the one mark of older versions names nobody
  })
  const { ai } = getSettings()
  assert.equal(ai.defaultProvider, 'openai')
  assert.equal(ai.models.openai, 'big')
  assert.equal(ai.models.google, DEFAULT_SETTINGS.ai.models.google)
  assert.deepEqual(ai.extraModels.xai, ['a', 'x'.repeat(200)])
  assert.deepEqual(ai.extraModels.local, [])
  assert.deepEqual(ai.noticeAcknowledged, { chosen: [], insteadOfLocal: [] })
  updateSettings({ ai })
  const { models } = readSetting('ai') as AiSettings
  assert.deepEqual(models, { openai: 'big' }, 'a newer version has its own defaults')
})

test('whatever is stored, what is read can be saved again', (t) => {
  openTestLibrary(t)
  const widget = { id: 'w', type: 'stats', gridPos: { row: 0, col: 0, x: 1 }, config: { limit: 0 } }
  const wrong = [null, 'x', -1, [null, 3, {}], [widget], { '': null, a: { tiles: [{}] } }]
  for (const value of wrong) {
    for (const key of Object.keys(DEFAULT_SETTINGS)) writeSetting(key, value)
    const { packItems, localModelLicence, localModelChoice, appLockEnabled, ...settings } =
      getSettings()
    AppSettingsPatchSchema.parse(settings)
  }
})

test('damaged rows count as the defaults, but open no door', (t) => {
  openTestLibrary(t)
  ensureConfig()
  const damage = () => getDb().exec(`UPDATE settings SET value = '["Role",'`)
  updateSettings({ localModelIdleMinutes: 60, externalAccess: 'read-only', appLockEnabled: true })
  damage()
  const damaged = JSON.stringify({ ...DEFAULT_SETTINGS, externalAccess: 'off' })
  assert.equal(JSON.stringify(getSettings()), damaged)
  assert.equal(readExternalAccess(), 'off')
  assert.deepEqual(readBlockFormat(), { blockHeaderMarker: '###', blankLinesBetweenBlocks: 1 })
  assert.deepEqual(getConfig().blockTypes, DEFAULT_BLOCK_TYPES)

  writeSetting(APP_LOCK_HASH_KEY, 'a password')
  assert.equal(getSettings().appLockEnabled, true)
})

test('a save stores what has a value and refuses what is no setting', (t) => {
  openTestLibrary(t)
  updateSettings({ localModelChoice: 'small', theme: 'dark' })
  updateSettings({ localModelChoice: undefined, theme: 'light' })
  assert.equal(getSettings().localModelChoice, 'small')
  assert.equal(updateSettings({ localModelChoice: null }).localModelChoice, null)

  const foreign = { theme: 'dark', 'internal:appLockHash': 'x' } as Partial<AppSettings>
  assert.throws(() => updateSettings(foreign), InvalidSettingsKeyError)
  assert.equal(getSettings().theme, 'light')
})

test('a setting that is saved again as it was is no change for the other computers', (t) => {
  openTestLibrary(t)
  const db = getDb()
  db.exec("UPDATE libraries SET location = 'folder'")
  const noted = () => db.prepare('SELECT item_id FROM sync_outbox').all().length
  updateSettings({ theme: 'dark' })
  updateSettings({ theme: 'dark' })
  assert.equal(noted(), 1)
  updateSettings({ theme: 'light' })
  assert.equal(noted(), 2)
})

test('saved features name every switch and no retired one', (t) => {
  openTestLibrary(t)
  updateSettings(pickAllowedSettings({ features: { codeEditor: true, tags: false }, other: 1 }))
  const { tags, ...others } = DEFAULT_SETTINGS.features
  assert.deepEqual(readSetting('features'), { ...others, tags: false })
})

test('a save that fails half-way changes nothing and tells nobody', (t) => {
  openTestLibrary(t)
  updateSettings({ theme: 'dark' })
  const heard = listen(t)
  getDb().exec(`CREATE TRIGGER refuse BEFORE INSERT ON settings WHEN NEW.key = 'recentDays'
    BEGIN SELECT RAISE(ABORT, 'disk full'); END`)
  assert.throws(() => updateSettings({ theme: 'light', recentDays: 7 }), /disk full/)
  assert.equal(getSettings().theme, 'dark')
  assert.deepEqual(heard, [])
})

test('listeners hear of a save once it is final', (t) => {
  openTestLibrary(t)
  const heard = listen(t)
  withTransaction(getDb(), () => {
    updateSettings({ spellcheckEnabled: false })
    assert.deepEqual(heard, [])
  })
  assert.deepEqual(heard, ['saved'])
})

test('synced settings take effect and only tell the window', (t) => {
  openTestLibrary(t)
  recordWebVisit('https://a.example', 'A')
  const heard = listen(t)
  writeSetting('webHistoryDays', 0)
  settingsSynced(new Set(['theme']))
  assert.equal(listWebHistory({}).entries.length, 1)
  settingsSynced(new Set(['webHistoryDays']))
  assert.equal(listWebHistory({}).entries.length, 0)
  assert.deepEqual(heard, ['synced', 'synced'])
})

test('turning web history off deletes it', (t) => {
  openTestLibrary(t)
  recordWebVisit('https://a.example', 'A')
  updateSettings({ theme: 'dark' })
  assert.equal(listWebHistory({}).entries.length, 1)
  updateSettings({ webHistoryDays: 0 })
  assert.equal(listWebHistory({}).entries.length, 0)
})

test('the last five answers of a variable are kept, newest first, until that is off', (t) => {
  openTestLibrary(t)
  for (const value of ['1', '2', '3', '4', ' ', '5', '6', '4']) {
    rememberRuntimeValues([{ name: 'city', value }])
  }
  rememberRuntimeValues([{ name: 'City', value: '4' }])
  assert.deepEqual(getRuntimeValueHistory('city'), ['4', '6', '5', '3', '2'])
  clearRuntimeValueHistory('city')
  assert.deepEqual(getRuntimeValueHistory('city'), [])
  assert.deepEqual(getRuntimeValueHistory('City'), ['4'])

  updateSettings({ rememberRuntimeValues: false })
  rememberRuntimeValues([{ name: 'City', value: '5' }])
  assert.deepEqual(getRuntimeValueHistory('City'), [])
})

test('the config lists begin with the built-in entries and hold no kind words', (t) => {
  openTestLibrary(t)
  ensureConfig()
  const { blockTypes, promptTypes } = getConfig()
  assert.deepEqual(readSetting('promptTypes'), promptTypes)

  const changed = updateConfig({ blockTypes: ['Role', ' Tone ', 'Tone', '', 'role'] })
  assert.deepEqual(changed, { blockTypes: [...blockTypes, 'Tone', 'role'], promptTypes })
  updateConfig({ promptTypes: ['Skill', ' prompt set ', 'Mine'] })
  assert.deepEqual(readPreferenceSource().promptTypes, [...promptTypes, 'Mine'])

  writeSetting('blockTypes', { no: 'list' })
  assert.deepEqual(getConfig().blockTypes, blockTypes)
})

/** What the listeners hear during a test. */
function listen(t: TestContext): string[] {
  const heard: string[] = []
  let listening = true
  const hear = (what: string) => {
    if (listening) heard.push(what)
  }
  onSettingsSaved(() => hear('saved'))
  const stop = onSettingsSynced(() => hear('synced'))
  t.after(() => {
    listening = false
    stop()
  })
  return heard
}
