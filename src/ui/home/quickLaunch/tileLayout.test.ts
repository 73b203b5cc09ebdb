/*
 * Checks how tiles are cut to the grid and how a move skips unavailable ones, with plain functions
 * standing in for the feature switches.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { defaultQuickLaunchLayout } from '../../../shared/home/quickLaunch.ts'
import { shownTiles, withTileMoved, withTileShown } from './tileLayout.ts'

/**
 * The default layout has room for four tiles, so a fifth wanted one is needed to see one cut off.
 */
const layout = withTileShown(defaultQuickLaunchLayout(), 'skill', true)

test('as many tiles show as have room; another takes the place of one that is not available', () => {
  const all = shownTiles(layout, () => true)
  assert.deepEqual([all.wanted.length, all.shown.length], [5, 4])
  const { shown } = shownTiles(layout, (id) => id !== 'chat')
  assert.deepEqual(shown, ['block', 'dynamicPrompt', 'staticPrompt', 'skill'])
})

test('a tile moves past those that nobody sees, and they keep their place', () => {
  // variable is unavailable here, so the next neighbour of folder is skill, and the two swap
  // around it. skill is last and block first, so their moves change nothing.
  const order = (step: -1 | 1, id: 'folder' | 'skill' | 'block') =>
    withTileMoved(layout, id, step, (id) => id !== 'variable')
      .tiles.map((tile) => tile.id)
      .join(' ')
  const before = 'block dynamicPrompt staticPrompt chat document promptSet'
  assert.equal(order(1, 'folder'), `${before} skill variable folder`)
  assert.equal(order(1, 'skill'), `${before} folder variable skill`)
  assert.equal(order(-1, 'block'), `${before} folder variable skill`)
})
