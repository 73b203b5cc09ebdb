import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { PromptFormat } from '../../shared/items.ts'
import { showMarkdownEmptyHint } from './markdownHint.ts'

for (const [formats, query, kinds, shows] of [
  [['standard'], ' Markdown ', undefined, true],
  [['standard'], 'documents', undefined, false],
  [['standard'], '', ['Static Prompt', 'Document'], true],
  [['standard', 'markdown'], 'document', undefined, false],
] as [PromptFormat[], string, string[] | undefined, boolean][]) {
  test(`somebody looks for "${query}" and ${kinds} among ${formats}`, () => {
    const search = { query, kinds: kinds && new Set(kinds) }
    const prompts = formats.map((format) => ({ format }))
    assert.equal(showMarkdownEmptyHint(prompts, search), shows)
  })
}
