import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import {
  bringTextBack,
  droppedTexts,
  dropText,
  forgetChangesTo,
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
  leaveDroppedTexts('archive')
  assert.equal(renderToStaticMarkup(createElement(Form)), 'empty')
})

test('who goes to another screen to bring one back is offered the others for as long as they stay', () => {
  leaveDroppedTexts('blocks')
  dropText({
    key: 'letter',
    held: '',
    what: 'A letter',
    target: { screen: 'prompts', request: { create: true } },
  })
  dropText({ key: 'tone', held: '', what: 'A tone' })
  bringTextBack(droppedTexts()[0]!, (_, begin) => begin())
  leaveDroppedTexts('prompts')
  leaveDroppedTexts('home')
  assert.deepEqual(droppedTexts(), [])
})

test('what somebody has closed is offered until they leave its screen, and at one more start', () => {
  const textOf = (key: string) => ({ key, held: {}, what: key, isKept: true })
  const offered = () => droppedTexts().map(({ key }) => key)
  const kept = () => keptDroppedTexts().map(({ key }) => key)
  leaveDroppedTexts('blocks')
  const cutOff = { ...textOf('cut off'), changes: 'tone' }
  offerTextsFromBefore([cutOff, { ...textOf('closed before'), closedIn: 'prompts' }])
  dropText({ ...textOf('hour'), changes: 'tone' })
  dropText({ ...textOf('letter'), changes: 'tone' })
  dropText(textOf('new'))
  dropText(textOf('new'))
  assert.deepEqual(offered(), ['closed before', 'cut off', 'hour', 'letter', 'new', 'new'])
  assert.deepEqual(kept(), ['new', 'new', 'letter', 'hour', 'cut off'])
  leaveDroppedTexts('prompts')
  assert.deepEqual(offered(), ['closed before', 'cut off'])
  leaveDroppedTexts('home')
  assert.deepEqual(offered(), ['cut off'])
  forgetChangesTo('tone')
  assert.deepEqual(kept(), ['new', 'new', 'cut off'])
  for (let count = 0; count < 100; count += 1) dropText(textOf('stray'))
  assert.equal(kept().length, 21)
  assert.ok(kept().includes('cut off'))
})
