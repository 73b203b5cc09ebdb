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
    { ...asked, name: 'title', hasDefault: true, value: '' } as unknown as Variable,
    { ...asked, name: 'code', hasDefault: true, value: '```\nx\n```\n' } as unknown as Variable,
  ])
  const preview = (text: string) => blockHtml(previewMarkdown(resolveVariables(text, variables)))
  assert.equal(
    preview('Be **{{title}}** {{tone}}: {{a < *b* & c}}'),
    '<p>Be <strong></strong> <strong>calm</strong>: <span class="runtime-slot">[a &lt; *b* &amp; c]</span></p>\n',
  )
  assert.equal(preview('{{code}}y'), '<pre><code>x\n</code></pre>\n<p>y</p>\n')
})
