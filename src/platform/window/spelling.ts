/** Looks up single words: the window's page can't ask the browser for its suggestions. */

import { appendFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs'
import { dirname } from 'node:path'
import type nspell from 'nspell'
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
    const plain = word.replaceAll('’', "'")
    if (checker.correct(plain)) return null
    const found = new Set([...commonSlips(plain), ...checker.suggest(plain)])
    return [...found].slice(0, MAX_SUGGESTIONS)
  }

  async learn(word: string) {
    const checker = await this.#load()
    checker.add(word)
    mkdirSync(dirname(this.#ownWordsFile), { recursive: true })
    appendFileSync(this.#ownWordsFile, `${word}\n`)
  }

  /** The dictionary takes 30 MB, so it waits for the first word that is looked up. */
  #load(): Promise<nspell> {
    this.#checker ??= loadChecker(this.#ownWordsFile)
    return this.#checker
  }
}

async function loadChecker(ownWordsFile: string) {
  const [{ default: create }, { default: dictionary }] = await Promise.all([
    import('nspell'),
    import('dictionary-en'),
  ])
  const checker = create(Buffer.from(dictionary.aff), Buffer.from(dictionary.dic))
  if (existsSync(ownWordsFile)) {
    for (const word of readFileSync(ownWordsFile, 'utf8').split('\n')) if (word) checker.add(word)
  }
  return checker
}
