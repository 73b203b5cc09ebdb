import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Prompt } from '../../../shared/items.ts'
import {
  dropHiddenScreens,
  FIRST_PLACE,
  placeAfter,
  placeBefore,
  type Visit,
} from './screenHistory.ts'
import type { ScreenId } from './screens.ts'

const screensIn = (history: readonly Visit[]) => history.map(({ screen }) => screen)

test('going back retraces the screens, and the one that is left is forgotten', () => {
  const blocks = placeAfter(FIRST_PLACE, 'blocks')
  const archive = placeAfter(blocks, 'archive', { search: 'tone', tab: 'archived' })
  assert.deepEqual(screensIn(archive.history), ['home', 'blocks'])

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
  assert.deepEqual(screensIn(placeAfter(form, 'explorer').history), ['home', 'blocks'])
  assert.deepEqual(screensIn(placeAfter(form, 'blocks').history), ['home'])
})

test('a screen whose feature goes off is left, and nobody comes back to it', () => {
  const isVisible = (screen: ScreenId) => screen !== 'home'
  const archive = placeAfter(placeAfter(FIRST_PLACE, 'blocks'), 'archive')
  const withoutHome = dropHiddenScreens(archive, isVisible)
  assert.deepEqual(withoutHome, { ...archive, history: archive.history.slice(1) })
  assert.equal(dropHiddenScreens(withoutHome, isVisible), withoutHome)

  const home = dropHiddenScreens(placeAfter(archive, 'home'), isVisible)
  assert.equal(home.screen, 'prompts')
  assert.deepEqual(screensIn(home.history), ['blocks', 'archive'])
})

test('what a screen keeps is there for whoever comes back, and gone for a new opening', () => {
  const explorer = placeAfter(FIRST_PLACE, 'explorer')
  explorer.kept.set('page', 5)
  const blocks = placeAfter(explorer, 'blocks', { id: 'a', mode: 'preview' })
  assert.equal(blocks.kept.size, 0)
  assert.equal(placeBefore(blocks).kept, explorer.kept)

  const again = placeAfter(blocks, 'explorer')
  assert.equal(again.kept.size, 0)
  assert.equal(placeBefore(placeAfter(again, 'archive')).kept, again.kept)
})

test('a list is as it was left for whoever comes from its item, and fresh for one with a new item', () => {
  const prompts = placeAfter(FIRST_PLACE, 'prompts')
  prompts.kept.set('page', 5)
  const show = (id: string) => ({ id, mode: 'preview' }) as const
  for (const editor of ['canvas', 'document'] as const) {
    const edited = placeAfter(prompts, editor, { prompt: { id: 'a' } as Prompt })
    for (const request of [undefined, show('a')]) {
      assert.equal(placeAfter(edited, 'prompts', request).kept, prompts.kept)
    }
    const created = placeAfter(prompts, editor, { create: 'prompt' })
    for (const fresh of [
      placeAfter(edited, 'explorer'),
      placeAfter(edited, 'prompts', show('a copy')),
      placeAfter(created, 'prompts', show('new')),
      placeAfter(created, 'prompts'),
      placeAfter(placeAfter(prompts, editor), 'prompts'),
    ]) {
      assert.equal(fresh.kept.size, 0)
    }
  }
})
