/*
 * Checks which open layer gets the keys, by the order of opening and by whether it waits. The
 * register is module state that the tests share, so each one leaves it empty: a layer left behind
 * would make `belongsToLayer` true in the next.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  addOpenLayer,
  belongsToLayer,
  closeOffers,
  isTopLayer,
  type OpenLayer,
} from './openLayers.ts'

const press = () => new Event('keydown')

function open({ waits = () => false, giveWay }: Partial<OpenLayer> = {}) {
  const layer = { waits, giveWay }
  return { layer, remove: addOpenLayer(layer) }
}

test('a layer takes the keys, also the press that closes it', (t) => {
  const dialog = open()
  const menu = open()
  assert.deepEqual([isTopLayer(dialog.layer), isTopLayer(menu.layer)], [false, true])
  menu.remove()
  assert.equal(isTopLayer(dialog.layer), true)

  t.after(() => Reflect.deleteProperty(globalThis, 'event'))
  const event = press()
  Object.assign(globalThis, { event }) // as the browser has it while listeners run
  // Removal notes the event being handled, so this same press still counts as the layer's, while a
  // fresh one doesn't.
  dialog.remove()
  assert.deepEqual([belongsToLayer(event), belongsToLayer(press())], [true, false])
})

test('a dialog that waits unseen takes no keys, and has its place again afterwards', () => {
  let isHidden = true
  const dialog = open({ waits: () => isHidden })
  const list = open({ waits: () => isHidden })
  assert.equal(belongsToLayer(press()), false)

  isHidden = false
  assert.deepEqual([isTopLayer(dialog.layer), isTopLayer(list.layer)], [false, true])
  dialog.remove()
  list.remove()
})

test('Save closes a list of suggestions, but none in a dialog', () => {
  let offers = 2
  const giveWay = () => offers--
  // Needs no removal: `closeOffers` takes it out of the register before it calls `giveWay`, which
  // brings 2 down to 1.
  open({ giveWay })
  closeOffers()
  assert.deepEqual([offers, belongsToLayer(press())], [1, false])

  const dialog = open()
  const list = open({ giveWay })
  // The dialog has no `giveWay`, so nothing closes and the count stays at 1.
  closeOffers()
  assert.deepEqual([offers, belongsToLayer(press())], [1, true])
  dialog.remove()
  list.remove()
})
