import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import {
  bringTextBack,
  droppedTexts,
  dropText,
  keptDroppedTexts,
  leaveDroppedTexts,
  offerTextsFromBefore,
  useReturnedText,
} from './droppedText.ts'

function Form() {
  return useReturnedText<string>('values') ?? 'empty'
}

test('a text comes back to the form that was opened for it, and to none on another screen', () => {
  dropText({ key: 'other', held: '', what: 'Another' })
  dropText({ key: 'values', held: 'typed', what: 'Your values', reopen() {} })
  bringTextBack(droppedTexts()[1]!, () => {})
  assert.deepEqual(droppedTexts(), [], 'a second click brings nothing in its place')
  assert.equal(renderToStaticMarkup(createElement(Form)), 'typed')
  leaveDroppedTexts('home')
  assert.equal(renderToStaticMarkup(createElement(Form)), 'empty')
})

test('what somebody has closed is offered on one screen and kept for days, the rest until it is answered', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: new Date('2030-01-01') })
  const textOf = (key: string) => ({ key, held: {}, what: key, isKept: true })
  const keys = (texts: readonly { key: string }[]) => texts.map(({ key }) => key)
  offerTextsFromBefore([textOf('cut off'), { ...textOf('closed'), closedAt: Date.now() }])
  dropText(textOf('closed'))
  assert.deepEqual(keys(droppedTexts()), ['cut off', 'closed'])
  leaveDroppedTexts('blocks')
  assert.deepEqual(keys(droppedTexts()), ['cut off'])
  assert.deepEqual(keys(keptDroppedTexts()).sort(), ['closed', 'cut off'])
  t.mock.timers.setTime(new Date('2030-01-08').getTime())
  assert.deepEqual(keys(keptDroppedTexts()), ['cut off'])
})
