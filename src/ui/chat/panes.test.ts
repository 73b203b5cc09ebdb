import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chatPaneLayout } from './panes.ts'

for (const [width, panes, expected] of [
  [1200, 'both', { list: 220, center: 600, prompts: 380 }],
  [968, 'both', { list: 188, center: 480, prompts: 300 }],
  [780, 'both', { list: 180, center: 320, prompts: 280 }],
  [779, 'both', { list: 0, center: 480, prompts: 299 }],
  [500, 'list', { list: 180, center: 320, prompts: 0 }],
  [400, 'prompts', { list: 0, center: 213, prompts: 187 }],
] as const) {
  test(`in ${width} px with ${panes}, each pane begins wide enough`, () => {
    const open = { list: panes !== 'prompts', prompts: panes !== 'list' }
    const { start, shown } = chatPaneLayout(width, { open, lastOpened: 'prompts' })
    const px = (part: number) => Math.round((part * width) / 100)
    const [list, prompts] = [px(start.list), px(start.prompts)]
    assert.deepEqual({ list, center: width - list - prompts, prompts }, expected)
    assert.deepEqual(shown, { list: expected.list > 0, prompts: expected.prompts > 0 })
  })
}
