import assert from 'node:assert/strict'
import { test } from 'node:test'
import { dropHiddenScreens, FIRST_PLACE, placeAfter, placeBefore } from './screenHistory.ts'
import type { ScreenId } from './screens.ts'

test('going back retraces the screens, and the one that is left is forgotten', () => {
  const blocks = placeAfter(FIRST_PLACE, 'blocks')
  const archive = placeAfter(blocks, 'archive', { search: 'tone', tab: 'archived' })
  assert.deepEqual(archive.history, ['home', 'blocks'])

  assert.deepEqual(placeBefore(archive), blocks)
  assert.deepEqual(placeBefore(placeBefore(archive)), FIRST_PLACE)
  assert.equal(placeBefore(FIRST_PLACE), FIRST_PLACE)
})

test('a request for the current screen adds no history, and counts as new each time', () => {
  const first = placeAfter(FIRST_PLACE, 'blocks', { id: 'a', mode: 'preview' })
  const second = placeAfter(first, 'blocks', { id: 'a', mode: 'preview' })
  assert.deepEqual(second, first)
  assert.notEqual(second.request, first.request)
})

test('nobody goes back to the form of an item', () => {
  const form = placeAfter(placeAfter(FIRST_PLACE, 'blocks'), 'document', { create: 'document' })
  assert.deepEqual(placeAfter(form, 'explorer').history, ['home', 'blocks'])
})

test('a screen whose feature goes off is left, and nobody comes back to it', () => {
  const isVisible = (screen: ScreenId) => screen !== 'home'
  const archive = placeAfter(placeAfter(FIRST_PLACE, 'blocks'), 'archive')
  const withoutHome = dropHiddenScreens(archive, isVisible)
  assert.deepEqual(withoutHome, { ...archive, history: ['blocks'] })
  assert.equal(dropHiddenScreens(withoutHome, isVisible), withoutHome)

  const home = dropHiddenScreens(placeAfter(archive, 'home'), isVisible)
  assert.deepEqual(home, { screen: 'prompts', history: ['blocks', 'archive'], request: undefined })
})
