import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Prompt } from '../../shared/items.ts'
import { testPrompt } from './entries/testItems.ts'
import { kindChangeActions, markdownDownloadActions, skillMenuActions } from './menuActions.ts'

for (const [what, fields, expected] of [
  ['a prompt', {}, ['Make it a Skill']],
  [
    'a Skill',
    { promptType: ' skill ', saveMode: 'dynamic' },
    ['Make it a prompt', 'Download Skill', 'Copy SKILL.md'],
  ],
  ['a document that was a Skill', { promptType: 'Skill', format: 'markdown' }, ['Download .md']],
  ['a prompt set', { format: 'set' }, []],
] as const) {
  test(`the menu of ${what}`, () => {
    const prompt = testPrompt(what, fields as Partial<Prompt>)
    const nothing = () => {}
    const actions = [
      ...kindChangeActions(prompt, nothing),
      ...markdownDownloadActions(prompt, nothing),
      ...skillMenuActions(prompt, nothing, nothing),
    ]
    assert.deepEqual(
      actions.map(({ label }) => label),
      expected,
    )
  })
}
