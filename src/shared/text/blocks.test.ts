/*
 * Pins the exact text that blocks are joined into, down to each line feed, and the checks on the
 * settings that shape it. Small blocks go through the compose functions and the result is compared
 * with a whole string, so a changed separator, header or tidying step shows up at once. The
 * remaining cases feed tidying, marker checks and the character limit directly, mostly with values
 * on either side of a rule. The tests only read the blocks they share, so their order doesn't
 * matter.
 */
import assert from 'node:assert/strict'
import test from 'node:test'
import {
  BLOCK_BREAK_MARK,
  type ComposeBlock,
  charLimitStatus,
  composePromptText,
  composeRenderedText,
  composeSelectedBlocksText,
  headerMarkerProblem,
  newHeaderMarkerProblem,
  normalizeBlockFormat,
  tidyBlockContent,
} from './blocks.ts'

/**
 * The type is `straße` because upper case makes it longer, `STRASSE`, which shows that headers use
 * full Unicode case mapping.
 */
function block(
  name: string,
  content: string,
  shown: 'name' | 'type' | 'both' | 'none',
): ComposeBlock {
  const includeName = shown === 'name' || shown === 'both'
  return {
    type: 'straße',
    name,
    content,
    includeName,
    includeType: shown === 'type' || shown === 'both',
  }
}

/**
 * `Format` has neither header nor text, so it must vanish without leaving a separator. `Context`
 * has no text either, but its header keeps it in.
 */
const blocks = [
  block('Role', '\nBe kind.\n', 'type'),
  block('Task', 'Write.', 'none'),
  block('Context', '', 'name'),
  block('Format', '  ', 'none'),
]

test('a headed block is set apart, one without a header goes on below', () => {
  assert.equal(composePromptText(blocks), '### STRASSE ###\nBe kind.\nWrite.\n\n### Context ###\n')
  // Reversed, the dropped `Format` comes first, so `Context` still counts as the first piece and
  // gets no break mark. Two blank lines mean three line feeds before a headed block, while
  // `Write.` gets one, after the one that ends the `Context` header.
  assert.equal(
    composePromptText(blocks.toReversed(), {
      blockHeaderMarker: '===',
      blankLinesBetweenBlocks: 2,
      blockBreakMarks: true,
    }),
    `=== Context ===\n\n${BLOCK_BREAK_MARK}Write.\n\n\n${BLOCK_BREAK_MARK}=== STRASSE ===\nBe kind.`,
  )
})

test('comments are saved but never rendered', () => {
  const commented = [block('Role', '{{!why}}\nBe kind.', 'both')]
  assert.equal(composePromptText(commented), '### STRASSE: Role ###\n{{!why}}\nBe kind.')
  // Comments go before the tidying, so a blank line that one leaves at the top would be dropped
  // too.
  assert.equal(composeRenderedText(commented), '### STRASSE: Role ###\nBe kind.')
})

test('chosen blocks keep the headers that the prompt gives them', () => {
  const stored = ['a', 'b', 'c'].map((id) => ({ id, type: 'T', name: id, content: id }))
  const refs = [
    { blockId: 'c', includeName: false, includeType: true },
    { blockId: 'c', includeName: true, includeType: false },
  ]
  // `a` has no reference and so no header. `c` is stored once but referred to twice, and takes the
  // last reference, the one that shows its name.
  assert.equal(composeSelectedBlocksText(stored, refs, new Set(['c', 'a'])), 'a\n\n### c ###\nc')
  // With `c` listed twice, references are handed out from the end: the second copy takes the name,
  // the first the type, and the order of the blocks stays.
  const twice = stored.slice(2).concat(stored.slice(2))
  const both = '### T ###\nc\n\n### c ###\nc'
  assert.equal(composeSelectedBlocksText(twice, refs, new Set(['c'])), both)
})

// In the fence row, `~~~` is shorter than the opening `~~~~` and doesn't close it, so the blank
// lines around it stay. The run of five does close it, and the two blank lines after that shrink
// to one. An unclosed fence still loses the blank lines at its end.
for (const [what, content, expected] of [
  ['blank lines at both ends and in runs', '\n \na\n\n \n\n b \n\n', 'a\n\n b '],
  ['one blank line', '   ', ''],
  ['one line with text', ' a ', ' a '],
  ['carriage returns', 'a\r\n\r\n\r\nb\r\n', 'a\r\n\r\nb'],
  ['fenced code', '~~~~\n\n\na\n~~~\n\n\n~~~~~js\n\n\nb', '~~~~\n\n\na\n~~~\n\n\n~~~~~js\n\nb'],
  ['a fence that is never closed', '```\na\n\n\nb\n\n', '```\na\n\n\nb'],
] as const) {
  test(`tidyBlockContent: ${what}`, () => assert.equal(tidyBlockContent(content), expected))
}

test('an older marker may stay, but a list or quote mark is not chosen anew', () => {
  for (const marker of ['-', '+', ' * ', '>>', '12.', '3)']) {
    assert.equal(headerMarkerProblem(marker), null)
    assert.match(newHeaderMarkerProblem(marker) ?? '', /^This marker would turn/)
  }
  // The pattern must match the whole marker: one list sign, or one to nine digits with `.` or `)`.
  // Doubled signs, bare digits and `1.a` therefore pass.
  for (const marker of ['***', '--', '1234567890', '1.a']) {
    assert.equal(newHeaderMarkerProblem(marker), null)
  }
})

test('settings that cannot be used fall back one by one', () => {
  // In turn: empty, not a string, a space inside, a control character, 11 characters where 10 are
  // allowed, and braces. The valid 3 beside each one must survive.
  for (const marker of ['', null, '# #', '#\u0007', '#'.repeat(11), '{#}']) {
    assert.notEqual(headerMarkerProblem(marker), null)
    assert.deepEqual(
      normalizeBlockFormat({ blockHeaderMarker: marker, blankLinesBetweenBlocks: 3 }),
      { blockHeaderMarker: '###', blankLinesBetweenBlocks: 3 },
    )
  }
  // The string `'2'` is refused, not converted. The marker is usable and only loses its outer
  // spaces.
  for (const blankLinesBetweenBlocks of [0, 4, 1.5, '2', undefined]) {
    assert.deepEqual(normalizeBlockFormat({ blockHeaderMarker: ' = ', blankLinesBetweenBlocks }), {
      blockHeaderMarker: '=',
      blankLinesBetweenBlocks: 1,
    })
  }
})

test('charLimitStatus reports only a text over a real limit', () => {
  assert.deepEqual(charLimitStatus('x'.repeat(10), 8), { limit: 8, characters: 10, over: 2 })
  // A text of exactly 10 characters is not over a limit of 10; zero, negative and null limits
  // count as no limit.
  for (const limit of [10, 0, -1, null]) assert.equal(charLimitStatus('x'.repeat(10), limit), null)
})
