/** Looks up single words: the window's page can't ask the browser for its suggestions. */

import { appendFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs'
import { dirname } from 'node:path'
import type nspell from 'nspell'
import { wordForms } from '../../shared/text/wordForms.ts'
import { commonSlips } from './commonSlips.ts'

const MAX_SUGGESTIONS = 5
/** No word is longer, and a thousand letters without a space would hold the back end for seconds. */
const MAX_WORD_LENGTH = 50

export class Spelling {
  enabled = true
  /** The words that the person added, one a line. */
  readonly #ownWordsFile: string
  #checker: Promise<nspell> | null = null

  constructor(ownWordsFile: string) {
    this.#ownWordsFile = ownWordsFile
  }

  /** What a misspelled word may have meant, likeliest first; null when it is right. */
  async suggestionsFor(word: string): Promise<string[] | null> {
    if (!this.enabled || word.length > MAX_WORD_LENGTH) return null
    if (!/^\p{L}[\p{L}\p{M}'’]*$/u.test(word)) return null
    const checker = await this.#load()
    const typed = straight(word)
    if (checker.correct(typed)) return null
    const found = new Set([...commonSlips(typed), ...checker.suggest(typed)])
    return [...found].slice(0, MAX_SUGGESTIONS)
  }

  async learn(word: string) {
    const checker = await this.#load()
    checker.add(straight(word))
    mkdirSync(dirname(this.#ownWordsFile), { recursive: true })
    appendFileSync(this.#ownWordsFile, `${word}\n`)
  }

  /** The dictionary takes 30 MB, so it waits for the first word that is looked up. */
  #load(): Promise<nspell> {
    this.#checker ??= loadChecker(this.#ownWordsFile)
    return this.#checker
  }
}

/**
 * What the person added, for the browser, which draws its red lines without asking us: it compares
 * letter by letter.
 */
export function browserDictionary(ownWordsFile: string): string {
  return readOwnWords(ownWordsFile).flatMap(wordForms).join('\n')
}

function readOwnWords(file: string): string[] {
  if (!existsSync(file)) return []
  return straight(readFileSync(file, 'utf8')).split('\n').filter(Boolean)
}

/** With the apostrophe that the dictionary has. */
function straight(text: string) {
  return text.replaceAll('’', "'")
}

async function loadChecker(ownWordsFile: string) {
  const [{ default: create }, { default: dictionary }] = await Promise.all([
    import('nspell'),
    import('dictionary-en'),
  ])
  const checker = create(Buffer.from(dictionary.aff), Buffer.from(dictionary.dic))
  for (const word of readOwnWords(ownWordsFile)) checker.add(word)
  return checker
}
