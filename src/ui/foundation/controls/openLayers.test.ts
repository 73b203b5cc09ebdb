import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { addOpenLayer, closeOffers, isLayerOpen, isTopLayer, type OpenLayer } from './openLayers.ts'

function open({ waits = () => false, giveWay }: Partial<OpenLayer> = {}) {
  const layer = { waits, giveWay }
  return { layer, remove: addOpenLayer(layer) }
}

test('a layer takes the keys, also the press that closes it', async () => {
  const dialog = open()
  const menu = open()
  assert.deepEqual([isTopLayer(dialog.layer), isTopLayer(menu.layer)], [false, true])

  menu.remove()
  await wait(0)
  assert.equal(isTopLayer(dialog.layer), true)

  dialog.remove()
  assert.equal(isLayerOpen(), true)
  await wait(0)
  assert.equal(isLayerOpen(), false)
})

test('a dialog that waits unseen takes no keys, and has its place again afterwards', async () => {
  let isHidden = true
  const dialog = open({ waits: () => isHidden })
  const list = open({ waits: () => isHidden })
  assert.equal(isLayerOpen(), false)

  isHidden = false
  assert.deepEqual([isTopLayer(dialog.layer), isTopLayer(list.layer)], [false, true])
  dialog.remove()
  list.remove()
  await wait(0)
})

test('Save closes a list of suggestions, but none in a dialog', async () => {
  let offers = 1
  const giveWay = () => offers--
  const list = open({ giveWay })
  closeOffers()
  assert.deepEqual([offers, isLayerOpen()], [0, false])
  list.remove()

  const dialog = open()
  open({ giveWay }).remove()
  closeOffers()
  assert.equal(offers, 0)
  dialog.remove()
  await wait(0)
})
