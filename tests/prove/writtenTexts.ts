// Code, settings, scripts and notes, as people put them into prompts: what was written comes out.

import assert from 'node:assert/strict'
import { globSync, readFileSync } from 'node:fs'
import { readPastedText } from '../../src/shared/markdown/pastedText.ts'
import { plainText } from '../../src/shared/markdown/plainText.ts'
import { inlineNodes } from '../../src/shared/markdown/textDocument.ts'
import { textFromAi } from '../../src/shared/markdown/textFromAi.ts'
import { writeText } from '../../src/shared/markdown/writeText.ts'
import { writtenText } from '../../src/shared/markdown/writtenText.ts'
import { composeRenderedText, tidyBlockContent } from '../../src/shared/text/blocks.ts'
import { Random } from '../support/random.ts'

/**
 * The pattern is relative to the working directory, so the proof has to run where node_modules
 * lies.
 */
const FILES = 'node_modules/**/*.{yml,yaml,sh,py,md,css,json,mjs,ts,toml,txt,html}'
const BLOCKS = 5

/** Takes so many texts from the files of installed packages, and gives how many there were. */
export function proveWrittenTexts(most: number, seed = 1): number {
  const random = new Random(seed)
  const texts = someTexts(most)
  // Stays in step with texts: both loops below pair the two by position.
  const pasted = texts.map((text) => writeText({ content: readPastedText(text) }))
  for (const [index, text] of texts.entries()) {
    const content = inlineNodes({ text, marks: new Uint8Array(text.length) })
    const typed = writeText({ content: [{ type: 'paragraph', content }] })
    assert.equal(plainText(typed), text)
    // The typed and the pasted form may be stored differently, but both have to give back the same
    // text.
    for (const stored of [typed, pasted[index]]) assert.equal(writtenText(stored), text)
    const fromAi = textFromAi(text, [])
    assert.equal(writtenText(fromAi), text)
    handBack(fromAi, random)
  }
  for (let first = 0; first < texts.length; first += BLOCKS) {
    const blocks = pasted.slice(first, first + BLOCKS).map((content) => ({
      ...{ name: '', type: '', includeName: false, includeType: false },
      content,
    }))
    const composed = composeRenderedText(blocks, { blockBreakMarks: true })
    // The expected texts are tidied one by one before they are joined, so what tidyBlockContent
    // changes doesn't count as a loss. The last group may hold fewer than five.
    const written = texts.slice(first, first + BLOCKS).map(tidyBlockContent)
    assert.equal(writtenText(composed), written.join('\n'))
  }
  return texts.length
}

function someTexts(most: number): string[] {
  const files = globSync(FILES)
  // Spreads the sample over all packages: of 1000 files with most at 200, each fifth is taken. The
  // step is rounded down, so 399 files give a step of 1 and all are read; empty texts and those
  // with a NUL drop out later.
  const step = Math.max(Math.floor(files.length / most), 1)
  return files
    .filter((_, index) => index % step === 0)
    .map((file) => readFileSync(file, 'utf8').replace(/\r\n?/g, '\n'))
    .map((text) => text.split('\n').slice(0, 40).join('\n').slice(0, 4000))
    .map((text) =>
      text
        .replace(/^[ \t]+$/gm, '')
        .replace(/^\n+/, '')
        .trimEnd(),
    )
    .filter((text) => text !== '' && !text.includes('\0'))
}

/** An AI reads the stored text, changes a word and hands it back, ten times. */
function handBack(first: string, random: Random) {
  let stored = first
  for (let round = 0; round < 10; round += 1) {
    // Finds whole runs of four or more letters, but none right after a brace, backslash or
    // ampersand, or right before a semicolon or closing brace. The letter class in both conditions
    // keeps a match from starting or stopping inside a run: in &hellip; neither "hellip" nor
    // "ellip" is found.
    const words = [...stored.matchAll(/(?<![\p{L}{\\&])\p{L}{4,}(?![\p{L};}])/gu)]
    if (words.length === 0) return
    const { index, 0: word } = random.pick(words)
    const end = index + word.length
    const changed = `${stored.slice(0, end)}x${stored.slice(end)}`
    const next = textFromAi(changed, [stored])
    assert.equal(writtenText(next), writtenText(changed))
    // The next round starts from this result, so a small loss in one round would carry on into the
    // later ones.
    stored = next
  }
}
