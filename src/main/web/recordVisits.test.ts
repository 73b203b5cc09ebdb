/*
 * Leads a made-up tab through the events of a real one and reads from a test library which visits
 * were kept. The tab holds only an address and a title. Each event first changes these and then
 * calls the listeners, because recordVisits reads both from the tab at that moment. Times are not
 * set, so the cases rely on the order of events alone.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { Listeners } from '../../platform/window/listeners.ts'
import { getSettings, updateSettings } from '../storage/settings.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import { expectReloads, recordVisits } from './recordVisits.ts'
import { listWebHistory } from './webHistory.ts'

type Event = 'navigated' | 'moved' | 'loaded' | 'titled' | 'closed'

/** A tab as the person leads it from page to page. */
function openTab({ isPopup = false, restored = '' } = {}) {
  const listeners = new Listeners<Event>()
  const shown = { url: '', title: '' }
  const tab = {
    isPopup,
    restored,
    address: () => shown.url,
    title: () => shown.title,
    on: (event: Event, listener: () => void) => listeners.on(event, listener),
  }
  // The listeners have to be in place before the first event is told, since nothing is replayed.
  recordVisits(tab)
  const tell = (event: Event, change: Partial<typeof shown> = {}) => {
    Object.assign(shown, change)
    listeners.emit(event)
  }
  return {
    tab,
    tell,
    visit(url: string, title: string) {
      tell('navigated', { url, title })
      tell('loaded')
    },
  }
}

const visits = () => listWebHistory({}).entries.map(({ url, title }) => [url, title])
const A = 'https://a.example/'

test('a page is a visit once it has loaded, and so is each of its own addresses', (t) => {
  openTestLibrary(t)
  const { tell, visit } = openTab()
  // The first address is replaced before it loads, so it leaves no visit.
  tell('navigated', { url: `${A}moved-on` })
  tell('navigated', { url: A })
  assert.deepEqual(visits(), [])
  tell('loaded', { title: 'A' })
  // The first "loaded" cleared the pending address, so this one matches nothing and is ignored.
  tell('loaded') // a frame's
  tell('moved', { url: `${A}#2` })
  tell('titled', { title: 'Two' })
  assert.deepEqual(visits(), [
    [`${A}#2`, 'Two'],
    [A, 'A'],
  ])
  // A blank page gets no entry, so its later title has nowhere to go either.
  visit('about:blank', 'Blank')
  tell('titled', { title: 'Still blank' })
  openTab({ isPopup: true }).visit('https://login.example/', 'Log in')
  assert.equal(visits().length, 2)
})

test('a page whose title never rests is not stored again and again', (t) => {
  openTestLibrary(t)
  const { tell, visit } = openTab()
  visit(A, 'A')
  // Ten title changes are stored for an entry, and the other twenty are dropped.
  for (let n = 1; n <= 30; n++) tell('titled', { title: `${n} new messages` })
  assert.deepEqual(visits(), [[A, '10 new messages']])
})

test('what is loaded again after clearing the data is no visit', (t) => {
  openTestLibrary(t)
  const { tab, tell, visit } = openTab()
  visit(A, 'A')
  // Remembers the address now shown. The next load of that address uses up the mark without an
  // entry, so the title that follows is dropped too.
  expectReloads([tab])
  visit(A, 'Signed out')
  tell('titled', { title: 'Welcome' })
  assert.deepEqual(visits(), [[A, 'A']], 'as it was left')
  visit(`${A}next`, 'Next')
  assert.equal(visits()[0]?.[1], 'Next')
})

test('a tab that comes back at the start visits nothing, until the person goes on in it', (t) => {
  openTestLibrary(t)
  const { tell, visit } = openTab({ restored: A })
  tell('navigated', { url: A, title: 'A' })
  // The address still equals the restored one, so this is no move. After loading, the same check
  // is made against the page now shown.
  tell('moved') // the page writes its address anew
  tell('loaded')
  tell('moved')
  assert.deepEqual(visits(), [])
  tell('moved', { url: `${A}#2` })
  visit(`${A}next`, 'Next')
  assert.equal(visits().length, 2)
})

test('nothing is kept while the history or the web tabs are off', (t) => {
  openTestLibrary(t)
  const features = { ...getSettings().features, webTabs: false }
  // The second round sets the days back to 30, so that only the switched-off web tabs can be the
  // reason that nothing is kept.
  for (const off of [{ webHistoryDays: 0 }, { webHistoryDays: 30, features }]) {
    updateSettings(off)
    openTab().visit(A, 'A')
    assert.deepEqual(visits(), [])
  }
})
