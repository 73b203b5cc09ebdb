import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import type { ScreenId } from './screens.ts'
import {
  addUnsavedForm,
  askedForm,
  discardAskedForm,
  guardScreen,
  guardWindow,
  keepUnsavedForms,
  settleForm,
  type UnsavedForm,
} from './unsavedForms.ts'

const closed: string[] = []

function write(t: TestContext, title: string, screen: ScreenId | null = 'blocks') {
  const question = { title, text: '', discardLabel: '' }
  const form: UnsavedForm = { screen, question, close: () => closed.push(title), focus() {} }
  addUnsavedForm(form)
  t.after(() => settleForm(form))
  return form
}
const asked = () => askedForm()?.question.title

test('the person lets go of every text in the way, or keeps them all', async (t) => {
  const leave = t.mock.fn()
  guardScreen('blocks', leave)
  assert.equal(leave.mock.callCount(), 1, 'nothing is written')

  write(t, 'block')
  write(t, 'comment')
  write(t, 'message', 'archive')
  guardScreen('blocks', leave)
  assert.equal(asked(), 'comment')
  discardAskedForm()
  await wait(0)
  assert.equal(asked(), 'block')
  keepUnsavedForms()
  assert.equal(asked(), undefined)

  guardScreen('blocks', leave)
  assert.equal(asked(), 'comment', 'it was kept, after all')
  discardAskedForm()
  await wait(0)
  assert.equal(leave.mock.callCount(), 1)
  discardAskedForm()
  await wait(0)
  assert.equal(leave.mock.callCount(), 2)
  assert.deepEqual(closed, ['comment', 'block'])
})

test('a text that is saved while the person is asked about it is in nobody’s way', (t) => {
  const close = t.mock.fn()
  const message = write(t, 'message', 'archive')
  const kit = write(t, 'kit', null)
  guardWindow(close)
  assert.equal(asked(), 'kit')
  settleForm(kit)
  assert.equal(asked(), 'message')
  settleForm(message)
  assert.equal(close.mock.callCount(), 1)
})

test('what the person let go of with the window stays where the window does', async (t) => {
  const close = t.mock.fn()
  write(t, 'reply')
  guardWindow(close)
  discardAskedForm()
  await wait(0)
  assert.equal(close.mock.callCount(), 1)
  assert.ok(!closed.includes('reply'))
})
