// Needs a process of its own: it starts a browser.

import assert from 'node:assert/strict'
import { existsSync } from 'node:fs'
import { type TestContext, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import type { AppWindow } from '../../src/platform/window/appWindow.ts'
import type { Guest } from '../../src/platform/window/guest.ts'
import type { WebHistoryPage } from '../../src/shared/web/webTabs.ts'
import { buildPage } from '../support/builds.ts'
import { openWindow, press, until } from '../support/openWindow.ts'
import { PATIENCE_MS } from '../support/patience.ts'
import { startSite } from '../support/sites.ts'

/**
 * Holds both a blank line and a single line break, so the test can tell whether a field keeps them
 * apart.
 */
const TEXT = 'You answer customers.\n\nSay first what will happen,\nthen why.'

/** The chat screen with open tabs, the first in front, as at the start after they were left so. */
async function openTabs(t: TestContext, ...urls: string[]) {
  const { window, call, openLog } = await openWindow(t, async (call) => {
    // "Support" has no variables and can run at once. "Asks" holds a variable that is filled in at
    // run time, so it asks for a value first.
    await call('renderer', 'POST /blocks', { type: 'Role', name: 'Support', content: TEXT })
    await call('renderer', 'POST /variables', { name: 'topic', value: '', runtime: true })
    await call('renderer', 'POST /blocks', { type: 'Task', name: 'Asks', content: 'On {{topic}}' })
  })
  const tabs = urls.map((url, n) => ({ id: `t${n}`, url, title: `Tab ${n}` }))
  // Stringified twice: the inner call makes the text that is stored, the outer one turns that text
  // into a string literal that can stand in the evaluated script.
  const stored = JSON.stringify(JSON.stringify({ tabs, activeId: 't0' }))
  // The chat screen, which isn't open yet, reads them when it first is.
  await window.evaluate(`localStorage.setItem('chat-web-tabs', ${stored})`)
  await press(window, 'Chat & Browse')
  const pages: Guest[] = []
  // The pages come in the order of the addresses, and each has loaded before the test goes on,
  // those behind the front tab included.
  for (const url of urls) pages.push(await pageAt(window, url))
  return { window, openLog, call, pages }
}

/**
 * Looks every 20 ms for an open page at exactly this address, which is why callers write the slash
 * after the site. It gives up with an error after PATIENCE_MS. Once found, the page must also
 * finish loading, and it is looked up anew at the end, because the list is read afresh at each
 * call.
 */
async function pageAt(window: AppWindow, url: string): Promise<Guest> {
  const find = () => window.webTabs().find((page) => page.address() === url && !page.isClosed())
  for (const deadline = Date.now() + PATIENCE_MS; !find(); await wait(20)) {
    if (Date.now() > deadline) throw new Error(`No tab shows ${url}`)
  }
  await until(find()!, `document.readyState === 'complete'`)
  return find()!
}

test('a prompt reaches the message box of a site line by line, and isn’t sent', async (t) => {
  const build = await buildPage('chat/webTabs/testing/site.html')
  const site = await startSite(t, {}, build)
  const { window, pages, call } = await openTabs(t, `${site}/`)
  const [page] = pages
  await press(window, 'Support')
  // The field gets the focus before the button is pressed, since the text goes to the field that
  // has it on the page. The notice only tells that the run is over; what arrived is checked after
  // each call.
  const run = async (field: string) => {
    await page!.evaluate(`document.querySelector('${field}').focus()`)
    await press(window, 'Run in this tab')
    await until(window, `document.body.textContent.includes('Press Enter on the page to send it.')`)
  }
  await run('textarea')
  await until(page!, `site.controlled === ${JSON.stringify(TEXT)}`)
  // The expected text has each run of line breaks folded into one, so the blank line is gone and
  // three lines are left.
  await run('[contenteditable]')
  // As with the person's own keys, the site decides: this one makes a paragraph of each line.
  await until(page!, `site.editor() === ${JSON.stringify(TEXT.replaceAll(/\n+/g, '\n'))}`)
  // The line breaks within the text must not count as the Enter that sends a message.
  assert.equal(await page!.evaluate('site.sent'), 0)

  // With no field in focus there is nowhere to write, so the text is copied and the person is told
  // where to click.
  await page!.evaluate('document.activeElement.blur()')
  await press(window, 'Run in this tab')
  await until(window, `document.body.textContent.includes("Copied. Click the site's message box")`)
  const { body } = await call<WebHistoryPage>('renderer', 'GET /web-history')
  assert.deepEqual(body.entries, [], 'a tab that comes back at the start is no visit')
})

test('a page with typed text is left only when the person agrees, and a video fills the window', async (t) => {
  const site = await startSite(t, {
    '/': `<title>Letter</title><a href="/next">Next</a><video></video>
      <script>addEventListener('beforeunload', (event) => event.preventDefault())</script>`,
    '/next': '<title>Next</title>',
  })
  const { window, pages } = await openTabs(t, `${site}/`)
  const page = pages[0]!
  // Measures the tab from the window's side. The page's own width is checked separately, as the
  // two can change at different moments.
  const width = `document.querySelector('controlledframe').getBoundingClientRect().width`
  await page.focusField()
  await until(page, 'document.hasFocus()')
  await page.evaluate(`void document.querySelector('video').requestFullscreen()`)
  await until(window, `${width} === innerWidth`)
  const isWide = `document.querySelector('video').clientWidth === innerWidth`
  // The video being as wide as the page isn't enough, since that could also hold in a page that is
  // still narrow. The 900 makes sure that the page itself has grown.
  await until(page, `innerWidth > 900 && ${isWide}`)
  await page.press('Escape')
  await until(window, `${width} < innerWidth`)
  await until(page, `!(${isWide})`)

  const asks = `document.body.textContent.includes('Leave this page?')`
  // By a link of the site, by another address, and by closing the tab.
  const link = () => page.evaluate(`void setTimeout(() => document.querySelector('a').click())`)
  // The link is clicked from a timer, so evaluate returns before the page starts to leave and
  // isn't caught up in the question that follows.
  await link()
  await until(window, asks)
  await press(window, 'Stay')
  // The question has to be gone before the next way of leaving is tried, or the old one would pass
  // for the new one.
  await until(window, `!${asks}`)
  await press(window, 'Reload')
  await until(window, asks)
  await press(window, 'Stay')
  await press(window, 'Close Letter')
  await until(window, asks)
  await press(window, 'Stay')
  await until(window, `!${asks}`)
  // While the site says something itself, it stands still.
  const says = `document.body.textContent.includes('Take care')`
  await page.evaluate(`void setTimeout(() => alert('Take care'))`)
  // An alert stops the page's script until it is answered. Closing the tab meanwhile must still
  // bring up the question, which takes the place of the site's message.
  await until(window, says)
  await press(window, 'Close Letter')
  await until(window, `${asks} && !${says}`)
  await press(window, 'Stay')
  await until(window, `!${asks}`)
  // From the right-click menu.
  await page.step('reload')
  await until(window, asks)
  await press(window, 'Stay')
  await until(window, `!${asks}`)
  // By closing the window, from another screen and more than once.
  const closeWindow = `dispatchEvent(new Event('beforeunload', { cancelable: true }))`
  await press(window, 'Blocks')
  // dispatchEvent returns false when a listener has prevented the event, so false means that the
  // window is held open. It is tried twice, yet a single "Stay" answers both.
  for (const _ of 'ab') assert.equal(await window.evaluate(closeWindow), false)
  await press(window, 'Stay')
  await until(window, `!${asks}`)
  // By switching the web tabs off.
  await press(window, 'Settings')
  await press(window, 'Features')
  const theSwitch = `document.getElementById('setting-feature-webTabs')`
  await until(window, `${theSwitch} !== null`)
  // Switching the feature off would close its tabs, so the switch leads to the same question, and
  // "Stay" keeps the page.
  await window.evaluate(`${theSwitch}.click()`)
  await until(window, asks)
  await press(window, 'Stay')
  await until(window, `!${asks}`)
  // After all these refusals the page is still the one the test began with.
  assert.equal(page.address(), `${site}/`)
  // This time the person agrees. The next page has no listener that objects to leaving, so the
  // window can then close without a question.
  await link()
  await press(window, 'Leave')
  await until(page, `document.title === 'Next'`)
  // The listener is set before the closing starts, so the event can't be missed.
  const closed = new Promise<void>((resolve) => window.on('closed', resolve))
  await window.evaluate(closeWindow)
  await closed
})

test('keys never go to a page out of sight', async (t) => {
  // The second page asks for the focus by itself through autofocus, although it starts behind the
  // first.
  const site = await startSite(t, {
    '/': '<title>First</title><input>',
    '/other': '<title>Other</title><input autofocus>',
  })
  const { window, pages } = await openTabs(t, `${site}/`, `${site}/other`)
  // Uses a real click and waits until the page itself reports the focus. Without that, the checks
  // below could pass with the focus never having been in the page.
  const focusPage = async () => {
    await pages[0]!.click(20, 20)
    await until(pages[0]!, 'document.hasFocus()')
  }
  // Two ways to put a page out of sight: going to another tab of the same screen, and going to
  // another screen.
  for (const [leave, comeBack] of [
    ['Chat', 'First'],
    ['Blocks', 'Chat & Browse'],
  ]) {
    await focusPage()
    await press(window, leave!)
    // A fixed pause, since there is no event to wait for: the focus must have settled outside any
    // inert part, whenever it moves.
    await wait(200)
    // Where the focus is, the keys go, also when nobody sees it.
    assert.equal(await window.evaluate(`document.activeElement.closest('[inert]') === null`), true)
    await press(window, comeBack!)
  }
  assert.equal(pages[0]!.isClosed(), false)

  // "This tab" is the one in front when the values are filled in.
  await focusPage()
  // "Asks" needs a value, so the first run only opens the form. The tab is changed while the form
  // is open, and the second run has to write to the tab in front by then.
  await press(window, 'Asks')
  await press(window, 'Run in this tab')
  await until(window, `document.body.textContent.includes('Fill in your values')`)
  await press(window, 'Other')
  await pages[1]!.click(20, 20)
  await until(pages[1]!, 'document.hasFocus()')
  await press(window, 'Run in this tab')
  // The value was left empty, so only the words before it are sure to be there.
  await until(pages[1]!, `document.querySelector('input').value.startsWith('On ')`)
  assert.equal(await pages[0]!.evaluate(`document.querySelector('input').value`), '')
})

test('a site that can’t be reached is told until it can', async (t) => {
  const site = await startSite(t, { '/': '<title>Up</title>' })
  const { window } = await openTabs(t, `${site}/`)
  const isTold = `document.body.textContent.includes("This page couldn't open.")`
  // Sets page and ends on the window, so the later scripts can use them by name. The address has a
  // port where no site is expected to listen, and loadstop counts each load that has ended, failed
  // ones included.
  await window.evaluate(`window.page = document.querySelector('controlledframe'); window.ends = 0
    page.addEventListener('loadstop', () => { ends += 1 })
    page.src = 'http://127.0.0.1:1/'`)
  // The browser soon tries again by itself, in vain.
  await until(window, 'ends >= 2')
  // The second failed load is over by now, so the message has to have outlasted the browser's own
  // retry.
  assert.equal(await window.evaluate(isTold), true)
  await window.evaluate(`page.src = '${site}/'`)
  await until(window, `!${isTold}`)
})

test('a site logs in by a window of its own, which tells where it belongs', async (t) => {
  // The width asks for a window of its own rather than a tab, and the height gives the body enough
  // room for the click to land on it.
  const site = await startSite(t, {
    '/': `<title>Shop</title><body onclick="open('/login', '', 'width=400')" style="height: 90vh">`,
    '/login': `<title>Log in</title><script>
      const logIn = () => { opener.document.title = 'Welcome'; close() }
    </script>`,
  })
  const { window, pages } = await openTabs(t, `${site}/`)
  // A real click, because browsers hold back windows that a script opens without one.
  await pages[0]!.click(50, 50)
  const popup = await pageAt(window, `${site}/login`)
  // The optional chaining gives undefined once the section is gone, so the same expression tells
  // both that the window shows and that it has closed. Its text is the title with the host right
  // behind it.
  const header = `document.querySelector('section[aria-label="Log in"] header')?.textContent`
  await until(window, `${header} === 'Log in127.0.0.1'`)
  // The login window changes its opener's title before it closes, which works only if the two stay
  // linked. The tab then shows the new title.
  await popup.evaluate('logIn(); 0')
  await until(window, `${header} === undefined`)
  await until(window, `document.querySelector('[role=tab][title=Welcome]') !== null`)
})

/**
 * A page that tries several doors and notes for each what it got. Starting from
 * Promise.resolve().then(work) turns an error thrown at once into "refused" as well, just like a
 * rejected promise. Asking for notifications resolves even when the answer is no, so anything but
 * "granted" is made a rejection. The last two reject when there is nothing to reach: no bridge
 * object, or no window above the page.
 */
const HOSTILE = `<title>Hostile</title><script>
  const tried = (name, work) => Promise.resolve().then(work).then((answer) => [name, String(answer)], () => [name, 'refused'])
  async function tryDoors(api) {
    return Object.fromEntries(await Promise.all([
      tried('library', () => fetch(api + '/blocks').then((answer) => answer.text())),
      tried('write', () => fetch(api + '/blocks', { method: 'POST', body: '{}' }).then((answer) => answer.text())),
      tried('microphone', () => navigator.mediaDevices.getUserMedia({ audio: true })),
      tried('place', () => new Promise(navigator.geolocation.getCurrentPosition.bind(navigator.geolocation))),
      tried('clipboard', () => navigator.clipboard.readText()),
      tried('notices', () => Notification.requestPermission().then((answer) => answer === 'granted' || Promise.reject())),
      tried('bridge', () => window.brindleWick ?? Promise.reject()),
      tried('window', () => top === window ? Promise.reject() : top.document),
    ]))
  }
</script>`

test('a hostile page gets nowhere, and can be closed', async (t) => {
  const site = await startSite(t, { '/': HOSTILE })
  const { window, pages, openLog } = await openTabs(t, `${site}/`)
  const [page] = pages
  // The page is handed the real port, so its requests can't fail merely for want of the right
  // address.
  const api = await window.evaluate(`'http://127.0.0.1:' + brindleWick.apiPort + '/api/v1'`)
  // The result is kept on the page and waited for below, while the 0 lets evaluate return at once.
  await page!.evaluate(`tryDoors('${api}').then((found) => { window.found = found }); 0`)
  await until(page!, 'window.found')
  const found = await page!.evaluate('found')
  // Lists only what wasn't refused, with all the answers in the message, so a failure names the
  // door that opened.
  assert.deepEqual(
    Object.values(found as object).filter((answer) => answer !== 'refused'),
    [],
    JSON.stringify(found),
  )

  for (const away of [
    `location = 'file:///etc/passwd'`,
    `location = 'mailto:a@a.example'`,
    `location = 'isolated-app://x/'`,
    `open('mailto:a@a.example')`,
    `for (let n = 0; n < 20; n++) open('/', '', 'width=300')`,
  ]) {
    await page!.evaluate(`${away}; 0`)
  }
  // Nothing is supposed to happen, so there is no sign to wait for, only time to give.
  await wait(300)
  assert.equal(page!.address(), `${site}/`)
  assert.equal(existsSync(openLog), false, 'no other program was started')
  // Twenty windows were asked for without a click, and none may be left beside the tab.
  assert.equal(window.webTabs().length, 1)

  await page!.click(20, 20)
  // The loop never ends, so the call isn't awaited. Its rejection, once the page is gone, is
  // caught so that it doesn't fail the test by itself.
  page!.evaluate(`while (true) alert('You are mine')`).catch(() => {})
  await until(window, `document.body.textContent.includes('You are mine')`)
  await press(window, 'Close Hostile')
  // It doesn't answer, so nobody knows what the person has typed there.
  await press(window, 'Leave')
  // Asks from outside whether the page is closed, since a script within it would get no turn while
  // the loop runs.
  for (const deadline = Date.now() + PATIENCE_MS; !page!.isClosed(); await wait(20)) {
    assert.ok(Date.now() < deadline, 'the page is closed')
  }
})
