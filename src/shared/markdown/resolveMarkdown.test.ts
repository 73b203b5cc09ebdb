import assert from 'node:assert/strict'
import { test } from 'node:test'
import { plainText } from './plainText.ts'
import { resolveMarkdown } from './resolveMarkdown.ts'

const variables = new Map([
  ['files', 'C:\\temp\\*.log and __init__.py of {{who_is_it}}'],
  ['who_is_it', '**Ann**, *or* R&amp;D'],
  ['list', '- a_b_\n- `x`'],
  ['title', ''],
  ['name', 'Ann '],
  ['price', '$5 (net)'],
  ['rules', 'Be *kind*\n\n- and brief'],
  ['lines', ' a\nb '],
  ['code', '```\n*a*\n```\n'],
])

for (const [stored, written, copied = written] of [
  [
    'Delete {{files}} \\*now\\*',
    'Delete C:\\temp\\*.log and __init__.py of **Ann**, *or* R&amp;D *now*',
    'Delete C:\\temp\\*.log and __init__.py of Ann, or R&amp;D *now*',
  ],
  [
    '`{{files}}`\n{{list}}',
    '`C:\\temp\\*.log and __init__.py of **Ann**, *or* R&amp;D`\n- a_b_\n- `x`',
  ],
  ['Dear *{{title}}***{{name}}**!', 'Dear ****Ann **!', 'Dear Ann !'],
  [
    '{{price}}_{{files}}_{{price}}',
    '$5 (net)_C:\\temp\\*.log and __init__.py of **Ann**, *or* R&amp;D_$5 (net)',
    '$5 (net)_C:\\temp\\*.log and __init__.py of Ann, or R&amp;D_$5 (net)',
  ],
  ['*{{lines}}*', '* a\nb *', ' a\nb'],
  ['价格**{{price}}**元', '价格**$5 (net)**元', '价格$5 (net)元'],
  ['{{code}}*Done*', '```\n*a*\n```\n*Done*', '```\n*a*\n```\nDone'],
  [
    '**Rules: {{rules}}**\n\na|b\n-|-\n{{rules}}|*c*\n\n{{rules}}',
    '**Rules: Be *kind*\n\n- and brief**\n\na|b\n-|-\nBe *kind*\n\n- and brief|*c*\n\nBe *kind*\n\n- and brief',
    'Rules: Be kind\n\n- and brief\n\na|b\n-|-\nBe *kind*\n\n- and brief|*c*\n\nBe kind\n\n- and brief',
  ],
]) {
  test(`a value is no stored text: ${stored}`, () => {
    const { text, preview } = resolveMarkdown(stored, variables)
    assert.equal(text, written)
    assert.equal(plainText(preview!.text), copied)
  })
}
