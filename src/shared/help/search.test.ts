/*
 * Follows a question on its way to an answer: text becomes stems, stems rank sections, and ranked
 * sections are joined within the limits of a reader. Several tests share one index, built from a
 * small set of guides while the module loads. Changing those texts shifts word frequencies and the
 * average length, and so can change rankings in tests that look unrelated. Tests that need other
 * texts or recorded questions build an index of their own.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { GUIDE_RESULT_LIMITS, guideSearchResult, NO_GUIDE_SECTIONS } from './answer.ts'
import type { HelpSearchEntry } from './entries.ts'
import { plainHelpText } from './plainHelpText.ts'
import { createHelpSearch } from './search.ts'
import { helpSnippet } from './snippet.ts'
import { helpSearchTokens, questionTokens } from './words.ts'

// The expected stems keep their order and their repeats: "bring it back" and "un-archive" each
// give restor. The search itself drops duplicates later, when it reads the question.
for (const [text, expected] of [
  ['Restoring the libraries’ settings', 'restor library sett'],
  ["My library's PCs, classes and uses", 'library computer class us'],
  ['Bring it back and un-archive used things', 'restor restor archiv used thing'],
  ['How many does doe take out of the archive?', 'limit do restor archiv'],
  ['how do I?', ''],
] as const) {
  test(`the words of "${text}"`, () => {
    // Splitting an empty expectation gives one empty string; the filter turns that into no words
    // at all.
    assert.deepEqual(helpSearchTokens(text), expected.split(' ').filter(Boolean))
  })
}

test('a question about adding something to a thing asks how it is used there', () => {
  // The first stem is also what "uses" gives in the table above, so such a question meets the
  // heading "Use a variable".
  assert.deepEqual(questionTokens('Add a variable to my prompt'), ['us', 'variabl', 'prompt'])
})

test('plain text of a section', () => {
  // A line without closing punctuation gets a full stop, while "kits!" keeps its mark. The picture
  // leaves an empty line, the rule below the table's head is dropped, and the bar between two
  // cells becomes a colon.
  const markdown =
    '## Steps\n\n1. Open **Settings**\n- See [kits](/docs/kit)!\n\n![x](y)\n| Key | Does |\n|---|:--|\n| `Ctrl` | saves |'
  assert.equal(plainHelpText(markdown), 'Steps. Open Settings. See kits! Key: Does. Ctrl: saves.')
})

test('the score of a section, reckoned by hand', () => {
  const help = createHelpSearch([
    section('a', 'Alpha', 'zebra', 'yak'), // 3 + 2 + 1 = 6 long
    section('b', 'Beta', 'wolf', 'zebra wolf fox'), // 3 + 2 + 3 = 8 long
  ])
  const idf = Math.log(1 + 0.5 / 2.5) // in both sections
  const [first, second] = help.search('zebra')
  const terms = (idf * 3 * 2.2) / (3 + 1.2) // shorter than the average: counts as 7 long
  // The 3 is the heading bonus. The ones stand for the whole heading being matched, all topics
  // being hit, and no reduction, as this isn't a guide's beginning.
  const heading = idf * 3 * 1 * 1 * 1
  assert.equal(first.slug, 'a')
  assert.ok(Math.abs(first.score - (terms + heading)) < 1e-12)
  // Here the word stands once, in the text alone, so no bonus is added, and a length of 8 against
  // the average of 7 lowers the score.
  assert.ok(Math.abs(second.score - (idf * 2.2) / (1 + 1.2 * (0.25 + (0.75 * 8) / 7))) < 1e-12)
})

/**
 * The order counts: an answer takes the entries after a section as its sub-sections until the slug
 * or the parent no longer fits. "Restore a backup" has neither text nor description, so it can be
 * found but not quoted.
 */
const GUIDES: HelpSearchEntry[] = [
  { ...section('backups', 'Backups', 'Backups', 'Copies of your library.'), anchor: '' },
  section('backups', 'Backups', 'Restore a backup', ''),
  { ...section('backups', 'Backups', 'On a new computer', 'Open the kit.\n\n- One\n\n- Two') },
  section('variables', 'Variables', 'Use a variable', 'Type two braces. Pick its name.'),
  section('variables', 'Variables', 'Delete a variable', 'Its name stays in the texts.'),
  section('archive', 'Archive', 'Restore from the archive', 'Open Archive and press Restore.'),
]
// The index reads descriptions and parents while it is built, so both must be set before
// createHelpSearch runs; set later, their words would be missing from the counts.
GUIDES[0].description = 'Backups work by themselves.'
GUIDES[2].parent = 'Restore a backup'
const help = createHelpSearch(GUIDES)

for (const [question, anchor] of [
  ['How do I insert a variable into my prompt?', 'use-a-variable'],
  ['erase variables', 'delete-a-variable'],
  ['How do I bring back something I un-archived?', 'restore-from-the-archive'],
  ['What are backups?', ''],
] as const) {
  test(`"${question}" finds its section first`, () => {
    // Without a result this is undefined, which strict equality keeps apart from the empty anchor
    // of a guide's beginning.
    assert.equal(help.search(question)[0]?.anchor, anchor)
  })
}

test('a section is found by what others have asked about it, in any order and with other words', () => {
  // Copies keep the recorded questions out of the shared guides. "Stolen" stands in none of their
  // texts, so that word can match only through what was asked.
  const entries = GUIDES.map((entry) => ({
    ...entry,
    asked: entry.anchor === 'on-a-new-computer' ? ['my laptop was stolen', 'start over'] : [],
  }))
  const [found] = createHelpSearch(entries).search('somebody took the machine, stolen from my bag')
  assert.equal(found?.anchor, 'on-a-new-computer')
})

test('of sections that are asked about in the same words, the one with them side by side comes first', () => {
  // Both sections hold the same words, so without the weight for word pairs they would tie, and
  // the stable sort would leave part-0 in front. "Back to" occurs only in the second.
  const entries = ['to the list, then back', 'then back to the list'].map((question, place) => ({
    ...section('lists', 'Lists', `Part ${place}`, ''),
    asked: [question],
  }))
  const lists = createHelpSearch(entries)
  assert.equal(lists.search('take me back to my list')[0]?.anchor, 'part-1')
  // "To the" is a pair in both recorded questions, but pairs count only once a word or a whole
  // question has matched.
  assert.deepEqual(lists.search('giraffes to the zoo'), [])
})

// In turn: a letter left out, doubled, swapped with its neighbour, replaced, and a word split by a
// space.
for (const slip of ['varable', 'variabble', 'vairable', 'variahle', 'vari ables']) {
  test(`"${slip}" is read as the word that the guides know`, () => {
    assert.equal(help.search(`delete a ${slip}`)[0]?.anchor, 'delete-a-variable')
  })
}

test('a short word isn’t taken for another', () => {
  // "Kit" stands in the guides, just one letter away.
  assert.deepEqual(help.search('kat'), [])
  assert.deepEqual(help.unknownWords('kat'), ['kat'])
})

test('words that no guide holds are told as they were written', () => {
  const question = "My PC's giraffes restore the varables of giraffes"
  // "Varables" is missing because its corrected spelling is known, and the repeated word is told
  // once, unstemmed.
  assert.deepEqual(help.unknownWords(question), ['pc', 'giraffes'])
})

test('an answer brings the sub-sections of the section that won, never one without text', () => {
  const answer = guideSearchResult(help, GUIDES, ' restore a backup giraffe ', 'local')
  assert.match(answer, /^Guide sections for "restore a backup giraffe":\n\n## Backups/)
  assert.match(
    answer,
    /## Backups: Restore a backup: On a new computer\nLink: https.*\/backups#on-a-new-computer\n\nOpen/,
  )
  assert.match(answer, /- One\n- Two/)
  // The line break matters: the sub-section's own title starts with the same words but goes on
  // with a colon.
  assert.doesNotMatch(answer, /## Backups: Restore a backup\n/)
  assert.match(answer, /The guides don't mention "giraffe" anywhere\.\nAnswer only/)
  assert.match(answer, /End your answer with this link: \[Backups.*\]\(https.*\)$/)
  assert.equal(guideSearchResult(help, GUIDES, 'how do I?', 'cloud'), NO_GUIDE_SECTIONS)
})

test('an answer brings the first three results, however far they are behind the best', () => {
  const guides = [
    section('zebras', 'Zebras', 'Feed a zebra', 'Grass for the zebra.'),
    section('stable', 'Stable', 'Cleaning', `A zebra. ${'Straw, brooms and water. '.repeat(9)}`),
    section('night', 'Night', 'Sleep', `A zebra. ${'Lamps, blankets and doors. '.repeat(12)}`),
    section('fox', 'Fox', 'Fox', 'A fox.'),
  ]
  const search = createHelpSearch(guides)
  const [best, second] = search.search('zebra')
  // This is below the 0.75 share of the best score, so the second section gets in by its place
  // alone.
  assert.ok(second!.score < best!.score / 2)
  const answer = guideSearchResult(search, guides, 'zebra', 'local')
  assert.deepEqual(answer.match(/^## \w+/gm), ['## Zebras', '## Stable', '## Night'])
})

test('only a larger model is asked to search again in other words', () => {
  assert.match(guideSearchResult(help, GUIDES, 'giraffe backup', 'cloud'), /search once more/)
  // The cloud answer to the same question shows that sections are found, so the note is absent
  // because of the reader.
  assert.doesNotMatch(guideSearchResult(help, GUIDES, 'giraffe backup', 'local'), /once more/)
})

test('an answer never outgrows its reader, and says where it was shortened', () => {
  const long = [section('long', 'Long', 'Zebra', 'A line about zebras.\n'.repeat(900))]
  for (const reader of ['local', 'cloud'] as const) {
    const answer = guideSearchResult(createHelpSearch(long), long, 'zebra', reader)
    const room = GUIDE_RESULT_LIMITS[reader].chars
    // Shortening goes back to the last line end, which can cost most of a 21-character line; the
    // margin of 50 allows for that.
    assert.ok(answer.length < room && answer.length > room - 50, `${answer.length}`)
    assert.match(answer, /about zebras\.\n\(The guide has more: open the link\.\)\n\nAnswer only/)
  }
})

test('an answer holds as many whole sections as fit', () => {
  // Each text has about 1,470 characters, so two fit into 3,500 and three don't. Only a first
  // section is ever shortened; a later one that doesn't fit is left out.
  const text = 'A line about zebras.\n'.repeat(70)
  const guides = ['One', 'Two', 'Three'].map((name) => section('zebras', 'Zebras', name, text))
  const answer = guideSearchResult(createHelpSearch(guides), guides, 'zebra', 'local')
  assert.equal(answer.split('## Zebras').length - 1, 2)
  assert.ok(answer.length < GUIDE_RESULT_LIMITS.local.chars)
  assert.doesNotMatch(answer, /The guide has more/)

  // These are short enough to fit together, so the number of sections is the limit that applies.
  const short = ['One', 'Two', 'Three', 'Four'].map((name) => section('z', 'Z', name, 'Zebra.'))
  const best = guideSearchResult(createHelpSearch(short), short, 'zebra', 'local')
  assert.equal(best.split('## Z').length - 1, GUIDE_RESULT_LIMITS.local.sections)
})

test('the snippet is the sentence that says most, cut to its length', () => {
  // The last sentence runs to over 200 characters, so it has to be cut.
  const text = `First. Zebras live here. ${'Zebras eat grass '.repeat(12)}.`
  assert.equal(helpSnippet('First. Zebras live here.', 'where do zebras live'), 'Zebras live here.')
  assert.equal(helpSnippet(text, 'grass').length, 160)
  assert.equal(helpSnippet('', 'grass'), '')
})

/**
 * Must stay a function declaration: the shared guides call it while the module loads, before this
 * point is reached. Parent, description and recorded questions are left for the caller to add.
 */
function section(slug: string, guideTitle: string, heading: string, text: string): HelpSearchEntry {
  const anchor = heading.toLowerCase().replaceAll(' ', '-')
  return { slug, guideTitle, heading, anchor, text }
}
