import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Variable } from '../items.ts'
import { createSkillFiller } from '../skills/fillSkill.ts'
import { fillTemplate } from '../text/variables.ts'
import { plainText } from './plainText.ts'
import { resolveMarkdown } from './resolveMarkdown.ts'
import { seal } from './sealedText.ts'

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
    'Rules: Be kind\n\n- and brief\n\na|b\n-|-\nBe *kind*<br><br>- and brief|*c*\n\nBe kind\n\n- and brief',
  ],
]) {
  test(`a value is no stored text: ${stored}`, () => {
    const { text, preview } = resolveMarkdown(stored, variables)
    assert.equal(text, written)
    assert.equal(plainText(preview!.text), copied)
  })
}

test('a value in a table’s row stays in its cell, whichever way the text goes out', () => {
  const lunch = 'Soup « du jour »\nRice | peas | 一粒'
  const text = '| Day | Lunch | |\n| - | - | - |\n| Monday | {{lunch}} | x |\n\n{{lunch}}'
  const expected = `| Day | Lunch | |\n| - | - | - |\n| Monday | Soup « du jour »<br>Rice \\| peas \\| 一粒 | x |\n\n${lunch}`
  const answers = { values: { lunch } }
  for (const variable of [lunch, { name: 'lunch', value: '', runtime: true } as Variable]) {
    const variables = new Map([['lunch', variable]])
    const { text: written, preview } = resolveMarkdown(text, variables, answers)
    const copied = fillTemplate(preview!.template ?? [preview!.text], () => seal(lunch))
    const skill = createSkillFiller(variables, answers).fill(text)
    assert.deepEqual([written, plainText(copied), skill.text], [expected, expected, expected])
  }
})
