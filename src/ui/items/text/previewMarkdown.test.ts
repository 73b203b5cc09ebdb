import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Variable } from '../../../shared/items.ts'
import { buildVariableMap, resolveVariables } from '../../../shared/text/variables.ts'
import { blockHtml } from '../../markdown/blockMarkdown.ts'
import { previewMarkdown } from './previewMarkdown.ts'

test('a preview shows defaults, and marks what has none', () => {
  const asked = { runtime: true, hasChoices: false, choices: [], choiceLabels: [] }
  const variables = buildVariableMap([
    { ...asked, name: 'Tone', hasDefault: true, value: '**calm**' } as unknown as Variable,
    { ...asked, name: 'a < *b* & c', hasDefault: false, value: '' } as unknown as Variable,
  ])
  assert.equal(
    blockHtml(previewMarkdown(resolveVariables('Be {{tone}}: {{a < *b* & c}}', variables))),
    '<p>Be <strong>calm</strong>: <span class="runtime-slot">[a &lt; *b* &amp; c]</span></p>\n',
  )
})
