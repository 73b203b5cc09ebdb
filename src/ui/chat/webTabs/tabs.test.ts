import assert from 'node:assert/strict'
import { test } from 'node:test'
import { closeTab, openTab, readTabs, updateTab, type WebTabsState, writeTabs } from './tabs.ts'

const tab = (id: string, url = `https://${id}.example/`) => ({ id, url, title: id })
const restored = (id: string, url?: string) => ({ ...tab(id, url), isRestored: true })
const abc = (activeId: string): WebTabsState => ({ tabs: [tab('a'), tab('b'), tab('c')], activeId })
const ids = ({ tabs }: WebTabsState) => tabs.map(({ id }) => id).join('')

test('what was stored comes back, and what is of no use is dropped', () => {
  const state = abc('b')
  const withIcon = updateTab(state, 'a', { favicon: 'data:,' })
  const tabs = [restored('a'), restored('b'), restored('c')]
  assert.deepEqual(readTabs(writeTabs(withIcon)), { tabs, activeId: 'b' })

  const read = (tabs: unknown, activeId?: unknown) => readTabs(JSON.stringify({ tabs, activeId }))
  const chat = { tabs: [], activeId: 'chat' }
  for (const stored of [null, '{', 'null', '[]', '{"tabs":3}'])
    assert.deepEqual(readTabs(stored), chat)
  const damaged = [
    null,
    tab(''),
    tab('chat'),
    tab('x'.repeat(101)),
    { id: 1 },
    tab('a'),
    tab('a', ''),
  ]
  assert.deepEqual(read(damaged, 'b'), { tabs: [restored('a')], activeId: 'chat' })
  assert.deepEqual(read([tab('a', 'file:///etc/passwd')], 'a').tabs, [restored('a', '')])
  assert.equal(read(Array.from({ length: 60 }, (_, n) => tab(`t${n}`))).tabs.length, 50)
})

test('a tab opens beside the active one', () => {
  const opened = openTab(abc('b'), 'https://new.example/')
  assert.equal(opened.tabs[2]?.id, opened.activeId)
  const last = openTab(abc('chat'), '')
  assert.equal(last.tabs[3]?.id, last.activeId)

  const behind = openTab(abc('a'), '', 'b')
  assert.deepEqual([behind.tabs[2]?.title, behind.activeId], ['', 'a'])

  let full = abc('a')
  for (let n = 0; n < 60; n++) full = openTab(full, '')
  assert.equal(full.tabs.length, 50)
})

for (const [what, active, closed, expected] of [
  ['the one to its right', 'b', 'b', 'c'],
  ['the one before the last', 'c', 'c', 'b'],
  ['the same as before', 'a', 'c', 'a'],
  ['the same for an unknown one', 'a', 'x', 'a'],
] as const) {
  test(`after closing a tab, the active one is ${what}`, () => {
    assert.equal(closeTab(abc(active), closed).activeId, expected)
  })
}

test('closing the only tab leads back to the chat, and no change is no new state', () => {
  const one = { tabs: [tab('a')], activeId: 'a' }
  assert.deepEqual(closeTab(one, 'a'), { tabs: [], activeId: 'chat' })
  assert.equal(updateTab(one, 'a', { title: 'a' }), one)
  assert.equal(ids(updateTab(one, 'x', { title: 'y' })), 'a')
})
