import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ResolvedPrompt } from '../../../shared/schemas/prompts.ts'
import { runSkillAction, type SkillActionMode, type SkillActionSteps } from './runSkillAction.ts'

const skill = { folderName: 'fitting', problems: [], warnings: [], characters: 1, lines: 1 }
const stored = { text: 'Ask.', runtime: [], missing: [], skill } as unknown as ResolvedPrompt
const who = { name: 'who', hasDefault: false, default: null }
const asking = { ...stored, text: 'Ask {{who}}.', runtime: [who], missing: ['who'] }
const filled = { values: { who: 'Ann' }, entries: [{ name: 'who', value: 'Ann' }] }
const broken = {
  ...stored,
  skill: { ...stored.skill!, problems: [{ code: 'x', message: 'Mend it.' }] },
}
const noted = {
  ...stored,
  skill: { ...stored.skill!, warnings: [{ code: 'x', message: 'Note.' }] },
}

interface Answers {
  stored: ResolvedPrompt | null
  /** With the person's values. */
  filled?: ResolvedPrompt | null
  values?: typeof filled | null
  goesOn?: boolean
  clipboard?: 'fails'
}

/** Runs an action and notes what it shows and does. */
async function play(mode: SkillActionMode, answers: Answers) {
  const done: string[] = []
  const note = (text: string) => void done.push(text)
  const steps: SkillActionSteps = {
    resolve: async (_id, values) => (values ? (answers.filled ?? null) : answers.stored),
    askValues: async () => answers.values ?? null,
    showProblems: async (title, messages) => note(`${title}: ${messages}`),
    async confirmNotes(title, _confirmLabel, messages) {
      note(`${title} ${messages}`)
      return answers.goesOn ?? false
    },
    async writeText(text) {
      if (answers.clipboard) throw new Error('No clipboard')
      note(`copied ${text}`)
    },
    download: async (_id, folder, values) => note(`saved ${folder} ${JSON.stringify(values)}`),
    remember: async (entries) => note(`remembered ${entries.length}`),
  }
  return [await runSkillAction(mode, 'id', steps), ...done]
}

const unread = "This Skill can't be copied yet: This Skill couldn't be read. Try again in a moment."

for (const [what, mode, answers, expected] of [
  ['in order', 'copy', { stored }, ['done', 'copied Ask.']],
  ['that is gone', 'copy', { stored: null }, ['blocked', unread]],
  ['that asks, cancelled', 'copy', { stored: asking }, ['cancelled']],
  [
    // Only the values show whether it is in order.
    'that a value mends',
    'download',
    { stored: { ...asking, skill: broken.skill }, values: filled, filled: stored },
    ['done', 'saved fitting {"who":"Ann"}', 'remembered 1'],
  ],
  [
    'that a value breaks',
    'copy',
    { stored: asking, values: filled, filled: broken },
    ['blocked', "This Skill can't be copied yet: Mend it."],
  ],
  [
    'with a value left out',
    'copy',
    { stored: asking, values: filled, filled: asking, goesOn: true },
    [
      'done',
      'Copy with these notes? {{who}} has no value, so it was kept as written.',
      'copied Ask {{who}}.',
      'remembered 1',
    ],
  ],
  [
    'with notes, kept',
    'download',
    { stored: noted },
    ['cancelled', 'Download with these notes? Note.'],
  ],
  [
    'without a clipboard',
    'copy',
    { stored: asking, values: filled, filled: stored, clipboard: 'fails' },
    ['failed', "Couldn't copy this Skill: The text couldn't be put on the clipboard. Try again."],
  ],
] satisfies [string, SkillActionMode, Answers, string[]][]) {
  test(`${mode} of a Skill ${what}`, async () => {
    assert.deepEqual(await play(mode, answers), expected)
  })
}
