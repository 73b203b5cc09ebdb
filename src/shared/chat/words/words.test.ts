import assert from 'node:assert/strict'
import { test } from 'node:test'
import { LIBRARY_TOOLS } from '../tools/table.ts'
import { describeToolCall, toolCallsNote, withoutCopiedNotes } from './toolCalls.ts'

const toolNamed = (name: string) => LIBRARY_TOOLS.find((tool) => tool.name === name) ?? { name }
const item = { id: 'i', name: 'Intro' }
for (const [tool, input, result, label, kind] of [
  ['create_block', {}, item, 'Created block "Intro"', 'block'],
  ['copy_block', {}, item, 'Copied to "Intro"', 'block'],
  ['rename_folder', {}, item, 'Renamed folder to "Intro"', 'folder'],
  ['save_skill', {}, item, 'Saved Skill "Intro"', 'prompt'],
  ['delete_prompt', {}, 'Prompt i deleted.', 'Deleted a prompt', undefined],
  ['create_variable', {}, item, 'Created variable', undefined],
  ['search', { query: ' tone ' }, { total: 0 }, 'Searched the library for "tone"', undefined],
  ['add_tags', { itemType: 'prompt', tags: ['a'] }, item, 'Tagged prompt "Intro": a', 'prompt'],
  [
    'move_items_to_folder',
    { itemType: 'block' },
    { moved: 3, refused: [1, 2] },
    'Moved 3 blocks, 2 not moved',
    undefined,
  ],
  ['new_tool', {}, item, 'Used a tool', undefined],
] as const) {
  test(`the line of ${tool} is "${label}"`, () => {
    const text = typeof result === 'string' ? result : JSON.stringify(result)
    const call = describeToolCall(toolNamed(tool), input, { text })
    assert.deepEqual([call.label, call.item?.kind, call.ok], [label, kind, true])
  })
}

test('what a variable was can be found again', () => {
  const known = () => ({ name: 'guest', value: 'Ben', choices: ['Ben', 'Ann'] })
  const now = { name: 'visitor', value: 'Ben', choices: ['Ben'] }
  for (const [tool, text, label] of [
    ['update_variable', JSON.stringify(now), 'Changed variable "visitor". Its list was: Ben\nAnn'],
    [
      'delete_variable',
      'Variable v deleted.',
      'Deleted a variable "guest". It was: Ben. Its list was: Ben\nAnn',
    ],
  ] as const) {
    assert.equal(describeToolCall(toolNamed(tool), { id: 'v' }, { text }, known).label, label)
  }
})

test('a failed call tells why, and later turns hear only of what was done', () => {
  const failed = describeToolCall(
    { name: 'get_block' },
    {},
    { text: 'Block not found\nList the blocks to find it.', isError: true },
  )
  assert.partialDeepStrictEqual(failed, {
    label: "Couldn't read a block",
    error: 'Block not found',
  })
  const done = describeToolCall({ name: 'search' }, {}, { text: '{}' })
  assert.equal(toolCallsNote([failed, done]), '[Done in Brindlewick: Searched the library]')
  assert.equal(toolCallsNote([failed]), '')
  // A longer note than one line wouldn't be known again where a model repeats it.
  assert.equal(toolCallsNote([{ ...done, label: 'A\nB' }]), '[Done in Brindlewick: A\\nB]')
  // Nor is a long text sent again and again.
  const long = toolCallsNote([{ ...done, label: 'Long '.repeat(4000) }])
  assert.ok(long.length < 2200 && long.endsWith('the person can copy all of it from this chat)]'))
})

test('a note that a model writes itself isn’t taken for what was done', () => {
  const call = (name: string) => describeToolCall({ name }, {}, { text: '{}' })
  const nothing = 'I have changed nothing in your library this time. If I should, ask me again.'
  const made = '[Done in Brindlewick: Searched the library; Created block "A [1"]" (block id 7)]'
  const searched = '[Done in Brindlewick: Searched the library]'
  for (const [text, calls, expected] of [
    [`Saved.\n\n${made}`, [], `Saved.\n\n${nothing}`],
    [`Saved.\n\n${made}`, ['search'], `Saved.\n\n${nothing}`],
    [`Saved.\n\n${made}\n\nAnything [else]?`, ['create_block'], 'Saved.\n\nAnything [else]?'],
    [`Two.\n\n${searched}`, ['search'], 'Two.'],
    [searched, [], nothing],
    [`Earlier: ${made}.`, [], `Earlier: ${made}.`],
    ['    As it is\n', [], '    As it is\n'],
  ] as const) {
    assert.equal(withoutCopiedNotes(text, calls.map(call)), expected)
  }
})
