// Real documents, those that installed packages bring along: edited, copied and drawn.

import assert from 'node:assert/strict'
import { globSync, readFileSync } from 'node:fs'
import { getSchema } from '@tiptap/core'
import { EditorState } from '@tiptap/pm/state'
import { plainText } from '../../src/shared/markdown/plainText.ts'
import { readText } from '../../src/shared/markdown/readText.ts'
import { writeText } from '../../src/shared/markdown/writeText.ts'
import { plainNode } from '../../src/ui/editors/plainNode.ts'
import { richTextExtensions } from '../../src/ui/editors/richTextExtensions.ts'
import { blockHtml, blockParts } from '../../src/ui/markdown/blockMarkdown.ts'
import { documentHtml, documentParts } from '../../src/ui/markdown/documentMarkdown.ts'
import { shownText } from '../../src/ui/markdown/testing/shownText.ts'
import { Random } from '../support/random.ts'

const LONGEST = 100_000

/** Gives how many there were. */
export function proveDocuments(most: number, seed = 1): number {
  const random = new Random(seed)
  const schema = getSchema(richTextExtensions)
  const documents = new Set<string>()
  for (const file of globSync('node_modules/**/*.md')) {
    const text = readFileSync(file, 'utf8').replaceAll('\r\n', '\n')
    if (text.trim() === '' || text.length > LONGEST || documents.has(text)) continue
    documents.add(text)
    checkLetter(
      EditorState.create({ doc: schema.nodeFromJSON(readText(text)) }),
      text,
      file,
      random,
    )
    assert.equal(letters(plainText(text)), letters(text), `the copy of ${file}`)
    if (!HAS_HIDDEN_WORDS.test(text)) {
      for (const html of [documentHtml, blockHtml]) {
        assert.deepEqual(words(shownText(html(text))), words(text), `${html.name} of ${file}`)
      }
    }
    // Drawn part by part, it looks as if it were drawn at once.
    assert.equal(documentParts(text).map(documentHtml).join(''), documentHtml(text), file)
    assert.equal(blockParts(text).map(blockHtml).join(''), blockHtml(text), file)
    if (documents.size === most) break
  }
  return documents.size
}

/** HTML, pictures, the addresses of links, and front matter. */
const HAS_HIDDEN_WORDS = /<[a-z!/]|!\[|^ {0,3}\[[^\]]*\]:|^---|&#?\w+;/im
const LINK = /\[([^\]]*)\]\([^\s()]*(?:\([^\s()]*\)[^\s()]*)*(?: ".*?")?\)/g
/** Of code, formats and escapes. Those within a word are nobody's format. */
const FORMAT_SIGN =
  /^[ \t>]*(?:`{3,}|~{3,}).*$|`|\*\*|\\(?=[!-/:-@[-`{-~])|(?<![\p{L}\p{N}])[*_]+|[*_]+(?![\p{L}\p{N}])/gmu

/** The words of a text, with the signs that stand between two of them. */
function words(text: string) {
  return text
    .replace(/^([ \t>]*(?:[-+*]|\d+[.)])[ \t]+)\[[ xX]\]/gm, '$1')
    .replace(LINK, '$1')
    .replace(FORMAT_SIGN, '')
    .match(/[\p{L}\p{N}]+(?:[^\s\p{L}\p{N}]+(?=[\p{L}\p{N}]))?/gu)
}

/** Types a letter somewhere, and takes it back. */
function checkLetter(state: EditorState, text: string, file: string, random: Random) {
  const places: number[] = []
  state.doc.descendants(({ isTextblock, content, textContent }, position) => {
    // Code whose first line is broken begins with its last one.
    if (isTextblock && !/```|~~~/.test(textContent)) {
      places.push(position + 1 + random.below(content.size + 1))
    }
    return !isTextblock
  })
  if (places.length === 0) return
  const place = random.pick(places)
  const typed = state.apply(state.tr.insertText('x', place))
  const takenBack = typed.apply(typed.tr.delete(place, place + 1))
  assert.equal(withoutBlanks(writeText(plainNode(takenBack.doc))), withoutBlanks(text), file)

  const lines = linesOf(text)
  const others = linesOf(writeText(plainNode(typed.doc)))
  const first = lines.findIndex((line, index) => line !== others[index])
  const last = lines.findLastIndex((line, index) => line !== others.at(index - lines.length))
  const { parent } = state.doc.resolve(place)
  const own = parent.textBetween(0, parent.content.size, undefined, '\n').split('\n')
  assert.ok(last - first < own.length, `${file}, beside ${JSON.stringify(own[0].slice(0, 60))}`)
}

/** Those of the list entry that is edited may be indented anew, also behind its marker. */
function linesOf(text: string): string[] {
  return text.split('\n').map((line) => line.trim().replace(/^([-+*]|\d+[.)])\s+/, '$1 '))
}

/** Spaces in an empty line are nobody's text. */
function withoutBlanks(text: string): string {
  return text.replace(/^[ \t]+$/gm, '')
}

/** The letters of a text, but for those that belong to a list's marker or stand for a sign. */
function letters(text: string): string {
  return text
    .replace(/^[ \t>]*(?:[-+*]|\d+[.)])[ \t]+(?:\[[ xX]\])?/gm, '')
    .replace(/&#?\w+;/g, '')
    .replace(/[^\p{L}\p{N}]+/gu, '')
}
