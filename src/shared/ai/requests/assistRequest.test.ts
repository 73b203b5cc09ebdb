import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type AiInstructionSet, defaultAiInstructionSet } from '../instructions/instructionSet.ts'
import { type AiAssistOptions, assembleAssistRequest } from './assistRequest.ts'
import { fitAssistRequest } from './fitAssistRequest.ts'

/** A set whose texts are short enough to compare. */
function setOf(texts: Record<string, string>, scope = 'default'): AiInstructionSet {
  const set = defaultAiInstructionSet()
  return {
    ...set,
    entries: set.entries.map((entry) => {
      const text = entry.id in texts ? texts[entry.id] : `<${entry.id}>`
      return entry.scope === scope ? { ...entry, text } : entry
    }),
  }
}

const plain = setOf({
  base: ' Rules. ',
  'block.custom': 'A "[type name]" block; [type name].',
  'block.Role': 'A role.\n\n\n\n<example>\nYou are…\n</example> ',
  'userTurn.grade': 'Blocks: [block list].',
  'userTurn.gradeBlock': '[type] ([name])',
  'userTurn.gradeSingleBlock': 'This [type] block, a [type].',
})
const ask = (options: Partial<AiAssistOptions>, set = plain) =>
  assembleAssistRequest(set, { target: 'block', provider: 'openai', text: '', ...options })

for (const [what, options, expected] of [
  [
    'of a known type',
    { blockType: 'Role ' },
    'Rules.\n\nA role.\n\n\n\n<example>\nYou are…\n</example>',
  ],
  ['of a type of its own', { blockType: 'role' }, 'Rules.\n\nA "role" block; role.'],
  ['whose type looks like a pattern', { blockType: '$&' }, 'Rules.\n\nA "$&" block; $&.'],
  ['of no type', {}, 'Rules.\n\nA block; .'],
  [
    'with own examples',
    { blockType: 'x', target: 'embeddedBlock', ownExamples: ['One\n', 'Two'] },
    'Rules.\n\nA "x" block; x.\n\n<block.ownExamples>\n\n<example>\nOne\n\n</example>\n\n<example>\nTwo\n</example>',
  ],
  [
    'that is a prompt',
    { target: 'staticPrompt', ownExamples: ['One'] },
    'Rules.\n\n<staticPrompt>',
  ],
  ['that is a document', { target: 'markdownDoc' }, '<markdownDoc>'],
  ['to be graded', { target: 'grade' }, '<grade>'],
  ['to be checked for privacy', { target: 'privacy' }, '<privacy>'],
  ['without its example', { blockType: 'Role', withoutWorkedExample: true }, 'Rules.\n\nA role.'],
] as [string, Partial<AiAssistOptions>, string][]) {
  test(`the instructions for a text ${what}`, () => {
    assert.equal(ask(options).system, expected)
  })
}

const long = 'x'.repeat(200)
const block = (type: string, name: string, text = 'Text ') => ({ type, name, text })

for (const [what, options, expected] of [
  [
    'a brief, as it is indented',
    { name: ' N ', text: `  ${'x'.repeat(199)} ` },
    `<userTurn.name> N\n\n<userTurn.brief>\n  ${'x'.repeat(199)}`,
  ],
  ['a name alone', { name: 'N' }, '<userTurn.name> N\n\n<userTurn.briefFromName>'],
  ['nothing at all', {}, '<userTurn.briefFromPurpose>'],
  ['a text to revise', { text: long }, `<userTurn.revise>\n${long}`],
  [
    'a short text with an instruction, and variables to keep',
    { text: '{{a}} {{! note {{a}} }} {{a}}', instruction: 'Shorter' },
    '<userTurn.revise>\n{{a}} {{! note {{a}} }} {{a}}\n\n<userTurn.instruction> Shorter\n\n<userTurn.keep> {{a}} {{! note {{a}}',
  ],
  [
    'a document, whose braces mean nothing',
    { target: 'markdownDoc', text: '{{a}}' },
    '<userTurn.brief>\n{{a}}',
  ],
  [
    'a block to grade',
    { target: 'grade', evaluated: 'block', name: 'N', blockType: 'Role', text: ' T ' },
    '<userTurn.name> N\n\nThis Role block, a Role.\n\nT',
  ],
  [
    'a block without a type to grade',
    { target: 'grade', evaluated: 'block', text: 'T' },
    'This block, a .\n\nT',
  ],
  [
    'a document to grade',
    { target: 'grade', evaluated: 'markdownDoc', text: 'T' },
    '<userTurn.gradeDocument>\n\nT',
  ],
  [
    'a prompt of blocks to grade',
    {
      target: 'grade',
      blocks: [block('Role', '[type] $&'), block('Task', ''), block(' ', '', '[Block removed]')],
    },
    'Blocks: Role "[type] $&", Task, a block that is missing.\n\nRole ([type] $&)\nText \n\nTask ()\nText \n\n[Block removed]',
  ],
  ['a prompt without blocks to grade', { target: 'grade', text: 'T' }, 'Blocks: none.\n\nT'],
  [
    'a text to check for privacy',
    { target: 'privacy', name: 'N', text: 'T ' },
    '<userTurn.privacy>\n\nT',
  ],
  [
    'a document to check for privacy',
    { target: 'privacy', evaluated: 'markdownDoc', text: 'T' },
    '<userTurn.privacyDocument>\n\nT',
  ],
] as [string, Partial<AiAssistOptions>, string][]) {
  test(`the turn for ${what}`, () => {
    assert.equal(ask(options).user, expected)
  })
}

test('a provider without texts of its own gets the ones for every provider', () => {
  assert.equal(ask({ target: 'grade' }).scope, 'default')
  const builtIn = ask({ target: 'grade', provider: 'local' })
  assert.equal(builtIn.scope, 'local')
  assert.notEqual(builtIn.system, '<grade>')

  // A text that is missing in a scope is the built-in one of that scope.
  const oneLocalText = {
    ...plain,
    entries: plain.entries.filter(({ id, scope }) => scope !== 'local' || id === 'base'),
  }
  assert.equal(ask({ target: 'grade', provider: 'local' }, oneLocalText).system, builtIn.system)
})

test('a request for the local model leaves out its examples until it fits', () => {
  const set = {
    ...setOf(
      { base: '', 'block.ownExamples': '', 'block.Role': `Role\n<example>\n${long}\n</example>` },
      'local',
    ),
    localAnswerTokens: 100,
  }
  const options = {
    target: 'block',
    provider: 'local',
    blockType: 'Role',
    text: '',
    ownExamples: [long],
  } as const
  const tokens = (dropped: Partial<AiAssistOptions>) => {
    const { system, user } = assembleAssistRequest(set, { ...options, ...dropped })
    return Math.ceil(system.length / 4) + Math.ceil(user.length / 4) + 100
  }
  const whole = tokens({})
  const withoutOwn = tokens({ ownExamples: [] })
  const least = tokens({ ownExamples: [], withoutWorkedExample: true })
  const fit = (room: number) => {
    const fitted = fitAssistRequest(set, options, room)
    return fitted && [fitted.ownExamples, ...fitted.dropped]
  }
  assert.deepEqual(fit(whole), [1])
  assert.deepEqual(fit(whole - 1), [0, 'ownExamples'])
  assert.deepEqual(fit(withoutOwn - 1), [0, 'ownExamples', 'workedExample'])
  assert.deepEqual(fit(least), [0, 'ownExamples', 'workedExample'])
  assert.equal(fit(least - 1), null)
  const none = { ...options, ownExamples: [] }
  assert.deepEqual(fitAssistRequest(set, none, least)?.dropped, ['workedExample'])
  assert.deepEqual(fitAssistRequest(set, { ...options, provider: 'xai' }, 1)?.dropped, [])
})
