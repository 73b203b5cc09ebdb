/*
 * Checks that stored switches of any shape come out as a full map, that a child feature depends on
 * its parent, and that presets and retired ids are recognised.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  allFeatures,
  dropRetiredFeatureIds,
  FEATURE_PRESETS,
  isFeatureOn,
  presetFor,
  readFeatureSwitches,
} from './features.ts'

// Each row is a title, the stored value and the full map expected from it. In the last row 'no' is
// not a boolean and codeEditor is no current id, so neither changes anything.
for (const [what, stored, expected] of [
  ['only what is set differs', { tags: false }, { ...allFeatures(true), tags: false }],
  ['a list counts as nothing', [false], allFeatures(true)],
  ['null counts as nothing', null, allFeatures(true)],
  ['only booleans count', { codeEditor: false, chat: 'no' }, allFeatures(true)],
] as const) {
  test(`readFeatureSwitches: ${what}`, () => {
    assert.deepEqual(readFeatureSwitches(stored), expected)
  })
}

test('a feature is in force only while its parent is', () => {
  const features = { ...allFeatures(true), chat: false }
  assert.equal(isFeatureOn(features, 'webTabs'), false)
  assert.equal(isFeatureOn({ ...features, chat: true }, 'webTabs'), true)
  // The parent is missing here, not false, and a missing switch counts as off.
  assert.equal(isFeatureOn({ webTabs: true }, 'webTabs'), false)
})

test('presetFor tells the presets from any other choice', () => {
  assert.equal(presetFor(FEATURE_PRESETS.simple), 'simple')
  assert.equal(presetFor(FEATURE_PRESETS.everything), 'everything')
  // With everything off, chat differs from the simple preset, so this is a choice of its own.
  assert.equal(presetFor(allFeatures(false)), 'custom')
})

test('dropRetiredFeatureIds drops them from maps and passes other values on', () => {
  assert.deepEqual(dropRetiredFeatureIds({ codeEditor: true, tags: false }), { tags: false })
  assert.deepEqual(dropRetiredFeatureIds(['codeEditor']), ['codeEditor'])
})
