/*
 * Pins down what a settings change may contain and what parsing does to it. A table of bad patches
 * checks where the first problem is reported and how it is worded; the tests after it check
 * filled-in values, unusual key names and the looser rules for an exported instruction set. The
 * helpers at the top build values that are valid apart from what a case alters, so that each
 * refusal comes from the intended field.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { defaultWidgetConfig } from '../home/widgets.ts'
import { DEFAULT_SETTINGS } from '../settings/defaults.ts'
import { allFeatures } from '../settings/features.ts'
import { AiInstructionsFileSchema } from './aiInstructions.ts'
import { AppSettingsPatchSchema } from './settings.ts'

const ai = { defaultProvider: 'xai', models: {}, noticeAcknowledged: true }
const bookmark = { id: 'a', title: ' A ', url: 'https://a.example' }
/**
 * Takes three fields out of the default config, to get one as a client that doesn't know them
 * would send it.
 */
const {
  sankeyWidth: _,
  sankeyHeight: __,
  graphShow: ___,
  ...olderConfig
} = defaultWidgetConfig('sankey')
const widgets = (config: object) => [
  { id: 'a', type: 'sankey', gridPos: { row: 0, col: 0 }, config: { ...olderConfig, ...config } },
]
/**
 * Gives each layout a name of its own, so the count is exact: 200 must pass and 201 must fail.
 */
const layouts = (count: number) =>
  Object.fromEntries(
    Array.from({ length: count }, (_, n) => [`widget ${n}`, { columns: 2, rows: 2, tiles: [] }]),
  )
const LIST_OR_QUOTE =
  'This marker would turn the header line into a list or a quote. Choose another, such as ### or ===.'

// Each row holds a patch, the path of its first issue and the message. An unknown key is reported
// at the object that holds it, so at the top level the path is empty and only the message names
// the key.
for (const [patch, path, message] of [
  [{ packItems: {} }, '', /packItems/],
  [{ appLockEnabled: false }, '', /appLockEnabled/],
  [{ 'internal:appLockHash': 'x' }, '', /internal:appLockHash/],
  [{ features: { ...allFeatures(true), webTabs: undefined } }, 'features.webTabs', /boolean/],
  [{ features: { ...allFeatures(true), other: true } }, 'features', /other/],
  [{ homeWidgets: widgets({ sankeyWidth: 6 }) }, 'homeWidgets.0.config.sankeyWidth', /<=5/],
  [{ homeWidgets: widgets({ colour: 'red' }) }, 'homeWidgets.0.config', /colour/],
  [{ ai: { ...ai, models: { other: 'x' } } }, 'ai.models', /other/],
  [
    { ai: { ...ai, extraModels: { openai: [' '] } } },
    'ai.extraModels.openai.0',
    /^A model name is required$/,
  ],
  [
    { ai: { ...ai, extraModels: { local: ['x'] } } },
    'ai.extraModels.local',
    /^The local model uses the installed model; it has no list$/,
  ],
  [
    { webBookmarks: [{ ...bookmark, url: 'ftp://a.example' }] },
    'webBookmarks.0.url',
    /^Only web addresses that start with http or https\.$/,
  ],
  [{ quickLaunchLayouts: layouts(201) }, 'quickLaunchLayouts', /^Too many Quick Launch layouts$/],
  [{ blockHeaderMarker: '-' }, 'blockHeaderMarker', new RegExp(`^${LIST_OR_QUOTE}$`)],
  [{ blockHeaderMarker: '' }, 'blockHeaderMarker', /^Enter a marker/],
  [{ webHistoryDays: 366 }, 'webHistoryDays', /<=365/],
  [{ localModelIdleMinutes: 15 }, 'localModelIdleMinutes', /5\|10\|30\|60\|null/],
  [{ autoLockMinutes: 2.5 }, 'autoLockMinutes', /int/],
] as const) {
  test(`a settings change is refused: ${JSON.stringify(patch).slice(0, 60)}`, () => {
    // If a patch is wrongly accepted, `issue` is undefined, and the next assertion fails even
    // where the expected path is ''.
    const [issue] = AppSettingsPatchSchema.safeParse(patch).error?.issues ?? []
    assert.equal(issue?.path.join('.'), path)
    assert.match(issue.message, message)
  })
}

test('what is left out of a larger value is filled in', () => {
  const features = allFeatures(false)
  const read = AppSettingsPatchSchema.parse({
    features: { ...features, codeEditor: true },
    homeWidgets: widgets({ sankeyTall: true }),
    ai: { ...ai, extraModels: { openai: ['b', ' a ', 'b'] } },
    webBookmarks: [bookmark],
    blockHeaderMarker: ' ### ',
    localModelIdleMinutes: null,
    quickLaunchLayouts: layouts(200),
  })
  // `codeEditor` is dropped before the check, whereas the unknown id `other` is refused in the
  // table above.
  assert.deepEqual(read.features, features)
  const config = read.homeWidgets?.[0].config
  assert.deepEqual([config?.sankeyWidth, config?.sankeyHeight], [3, 2])
  assert.ok(config && !('sankeyTall' in config))
  assert.equal(config.graphShow.unconnected, true)
  // `models` was sent empty, so this name comes from the defaults and has to change along with
  // them.
  assert.equal(read.ai?.models.xai, 'grok-4.3')
  // Trimming turns the list into b, a, b; removing duplicates then keeps the first b and the
  // order.
  assert.deepEqual(read.ai.extraModels.openai, ['b', 'a'])
  assert.deepEqual(read.ai.extraModels.local, [])
  assert.equal(read.webBookmarks?.[0].title, 'A')
  // Unlike a bookmark title, a marker keeps its outer spaces.
  assert.equal(read.blockHeaderMarker, ' ### ')
  // Defaults are filled in only inside a value that was sent. If an empty patch gained keys,
  // saving it would overwrite settings that nobody touched.
  assert.deepEqual(AppSettingsPatchSchema.parse({}), {})
})

test('shortcuts and layouts keep every name, also "__proto__"', () => {
  const layout = { columns: 2, rows: 2, tiles: [] }
  // `JSON.parse` makes "__proto__" an ordinary key of the object; in an object literal it would
  // set the prototype instead.
  const names = (value: unknown) => JSON.parse(`{"__proto__":${JSON.stringify(value)}}`)
  const patch = { customShortcuts: names('Ctrl+J'), quickLaunchLayouts: names(layout) }
  // Compares the texts because they show each object's own keys, so a lost "__proto__" would be
  // noticed. They also depend on the order of the keys.
  assert.equal(JSON.stringify(AppSettingsPatchSchema.parse(patch)), JSON.stringify(patch))
})

test('an exported instruction set may lack what came later, but not its format', () => {
  const { briefThreshold, entries } = DEFAULT_SETTINGS.aiInstructions
  const format = 'brindlewick/ai-instructions/v1'
  const file = { format, briefThreshold, entries, chatLimits: undefined }
  const read = AiInstructionsFileSchema.parse(file)
  assert.deepEqual(read.suggestions, [])
  assert.equal(read.chatLimits.localSummaryTokens, 512)
  // The format must match exactly; one space at the end is enough for a refusal.
  assert.equal(AiInstructionsFileSchema.safeParse({ ...file, format: `${format} ` }).success, false)
  // The same object is refused as a settings change, where the rules are stricter than for a file.
  assert.equal(
    AppSettingsPatchSchema.safeParse({ aiInstructions: file }).error?.issues[0].path[0],
    'aiInstructions',
  )
})
