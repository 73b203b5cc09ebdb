import type { Variable } from '../src/shared/items.ts'
import { copiedFrom, plainTextFromAi, textFromAi } from '../src/shared/markdown/textFromAi.ts'
import { resolveVariables, VARIABLE_TOKEN_RE } from '../src/shared/text/variables.ts'
import { computeUnresolvedVariables, type UsageBlock } from '../src/shared/text/variableUsage.ts'
import type { Report } from './report.ts'

const VARIABLES = 1_000
const TEXTS = 10_000
const WORDS = 'Write a short answer for the reader, in plain words and without any praise. '

export async function benchText(report: Report): Promise<void> {
  const variables = Array.from({ length: VARIABLES }, (_, index) => createVariable(index))
  const variableMap = new Map(variables.map((variable) => [variable.name, variable]))
  const text = createText(1_000_000, 0)
  await report(
    'resolve a text of 1 MB with 1,000 variables',
    () => resolveVariables(text, variableMap),
    () => countTokens(text),
    'one scan for its tokens',
  )

  const blocks = Array.from({ length: TEXTS }, (_, index) => createBlock(index))
  const input = { blocks, prompts: [], variables, canUseBlock: () => true }
  await report(
    'report the unresolved variables of 10,000 texts',
    () => computeUnresolvedVariables(input),
    () => blocks.reduce((count, block) => count + countTokens(block.content ?? ''), 0),
    'one scan of the texts for their tokens',
  )

  const file = JSON.stringify(Array.from({ length: 20_000 }, (_, id) => ({ id, part_of: '2*3' })))
  let turn = 0
  await report(
    'take over a file in one line that an AI has written, with 40,000 signs',
    // Of the same text, the work of the last time is remembered.
    () => textFromAi(`${turn++}${file}`, []),
    () => file.match(/[*_]/g),
    'one scan for its signs',
  )

  const names = Array.from({ length: 2000 }, (_, index) => `part\\_${index}`)
  const comment = names.join(' ')
  const texts = blocks.map(({ content }, index) => `other\\_${index} ${content}`)
  await report(
    'take over a comment with 2,000 escaped names, beside 10,000 texts with others',
    () =>
      plainTextFromAi(
        comment,
        [],
        copiedFrom(() => texts),
      ),
    () => texts.reduce((count, text) => count + text.split('\\').length, 0),
    'one scan of the texts for backslashes',
  )
}

/** A token every hundred characters or so, one in fifty of them unknown. */
function createText(length: number, seed: number): string {
  let text = ''
  for (let index = seed; text.length < length; index += 1) {
    const name = index % 50 === 0 ? `unknown ${index}` : `Variable ${(index * 7) % VARIABLES}`
    text += `${WORDS}{{${name}}}\n`
  }
  return text
}

function createBlock(index: number): UsageBlock {
  return {
    id: `block ${index}`,
    name: `Block ${index}`,
    libraryId: 'local',
    archived: false,
    scopedToPromptId: null,
    content: createText(1_000, index),
  }
}

/** Every third one holds the next. */
function createVariable(index: number): Variable & { libraryId: string } {
  return {
    id: `${index}`,
    libraryId: 'local',
    name: `variable ${index}`,
    value: index % 3 === 0 ? `with {{variable ${index + 1}}}` : 'a value of some words',
    description: '',
    runtime: index % 100 === 50,
    hasDefault: false,
    hasChoices: false,
    choices: [],
    choiceLabels: [],
    choicesOnly: false,
    createdAt: '',
    updatedAt: '',
  }
}

function countTokens(text: string): number {
  let count = 0
  for (const _ of text.matchAll(VARIABLE_TOKEN_RE)) count += 1
  return count
}
