import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { addOpenLayer, belongsToLayer } from './openLayers.ts'

const key = { isComposing: false, keyCode: 27 }

test('a layer takes the keys, also the press that closes it', async () => {
  const dialog = addOpenLayer()
  const menu = addOpenLayer()
  assert.deepEqual([dialog.isTop(), menu.isTop()], [false, true])

  menu.remove()
  await wait(0)
  assert.equal(dialog.isTop(), true)

  dialog.remove()
  assert.equal(belongsToLayer(key), true)
  await wait(0)
  assert.equal(belongsToLayer(key), false)
})

test('keys of an input method never reach the screen', () => {
  assert.equal(belongsToLayer({ ...key, isComposing: true }), true)
  assert.equal(belongsToLayer({ ...key, keyCode: 229 }), true)
})
