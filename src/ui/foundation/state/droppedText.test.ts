import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import {
  bringTextBack,
  droppedText,
  dropText,
  leaveDroppedTexts,
  useReturnedText,
} from './droppedText.ts'

function Form() {
  return useReturnedText<string>('values') ?? 'empty'
}

test('a text comes back to the form that was opened for it, and to none on another screen', () => {
  dropText({ key: 'values', held: 'typed', what: 'Your values', reopen() {} })
  bringTextBack(droppedText()!, () => {})
  assert.equal(renderToStaticMarkup(createElement(Form)), 'typed')
  leaveDroppedTexts('home')
  assert.equal(renderToStaticMarkup(createElement(Form)), 'empty')
})
