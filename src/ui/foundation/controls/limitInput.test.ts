/*
 * Checks when two number fields over one stored value, which starts at 30 and may lie between 5
 * and 365, send what is typed into them. The page lists each value sent and keeps calls waiting
 * until `answer` fires its event. The steps build on one another: the list only grows, so each
 * expectation repeats the earlier ones.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openApp } from '../../../../tests/support/app.ts'
import { buildPage } from '../../../../tests/support/builds.ts'

test('a number is sent while it is typed, or only once it is done', async (t) => {
  const { page } = await openApp(t, {
    pages: await buildPage('foundation/controls/testing/page.html'),
  })
  const [whileTyping, whenDone] = ['While typing', 'When done'].map((name) =>
    page.getByRole('spinbutton', { name }),
  )
  const sent = () => page.getByRole('status').textContent()
  const answer = () => page.evaluate(() => void window.dispatchEvent(new Event('test:answer')))

  await whileTyping.pressSequentially('0') // 300
  await whileTyping.pressSequentially('0') // 3000, too much
  assert.equal(await sent(), '300')
  await whileTyping.press('Enter')
  assert.equal(await sent(), '300,365')
  assert.equal(await whileTyping.inputValue(), '365', 'also before the answer')
  // One event answers both waiting calls, 300 and then 365, so the stored value ends at 365 and
  // reaches the second field too.
  await answer()
  await page.waitForFunction(() => document.querySelectorAll('input')[1].value === '365')

  // On the way to 30 stands a 3, which would delete all but three backups.
  await whenDone.fill('')
  await whenDone.pressSequentially('30')
  assert.equal(await sent(), '300,365')
  await whenDone.press('Enter')
  assert.equal(await sent(), '300,365,30')
  await answer()
  await whenDone.fill('8')
  await whenDone.press('Escape')
  await whenDone.blur()
  assert.equal(await sent(), '300,365,30', 'Escape takes it back')
  await whenDone.fill('0')
  await whenDone.blur()
  assert.equal(await whenDone.inputValue(), '30', 'too few would delete what nobody meant')
  await whenDone.fill('400')
  await whenDone.blur()
  assert.equal(await sent(), '300,365,30,365')
  await answer()
  // The page refuses 13, so the field goes back to the stored 365.
  await whileTyping.fill('13')
  await page.waitForFunction(() => document.querySelectorAll('input')[0].value === '365')

  // Pressing the button leaves the focus in the field, so 7 is sent because the field goes away,
  // not on blur.
  await whenDone.fill('7')
  await page.getByRole('button', { name: 'Close' }).click()
  await page.getByText('300,365,30,365,13,7', { exact: true }).waitFor()
})
