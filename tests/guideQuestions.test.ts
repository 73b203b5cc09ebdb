/*
 * Asks the help search the questions of a YAML file and checks that enough of them lead to a right
 * section of the guides.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import { parse } from 'yaml'
import { readGuides } from '../scripts/guides/readGuides.ts'
import { searchEntries } from '../scripts/guides/searchEntries.ts'
import { createHelpSearch } from '../src/shared/help/search.ts'

/** The guides live: a few questions may wait for their next reading. */
const SHARE_FOUND = 0.95

test('a newcomer’s question finds its answer among the first three sections', () => {
  const questions: Record<string, string> = parse(readFileSync('tests/guideQuestions.yaml', 'utf8'))
  const entries = readGuides('content/guides').flatMap(searchEntries)
  // The answers in the YAML file have to be written in this form: `slug#anchor`, or the slug alone
  // for an entry without an anchor.
  const nameOf = ({ slug, anchor }: { slug: string; anchor: string }) =>
    anchor ? `${slug}#${anchor}` : slug
  const search = createHelpSearch(entries)
  const known = new Set(entries.map(nameOf))
  const missed = Object.entries(questions).flatMap(([question, answers]) => {
    const right = answers.split(' ')
    // An answer that names no section fails at once, instead of passing as one of the misses that
    // are allowed.
    for (const answer of right) assert.ok(known.has(answer), `No section is ${answer}`)
    const found = search.search(question, 3).map(nameOf)
    return found.some((name) => right.includes(name)) ? [] : [`${question}: ${found.join(', ')}`]
  })
  const asked = Object.keys(questions).length
  // Of 100 questions 5 may be missed, of 10 none.
  assert.ok(missed.length <= asked * (1 - SHARE_FOUND), `Missed:\n${missed.join('\n')}`)
})
