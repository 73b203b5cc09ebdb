import { parseBlocksCode } from '../../../shared/text/blocksCode.ts'

const FENCED_CODE = /^ {0,3}(`{3,})(?!`)([^\n]*)\n([\s\S]*?)\n {0,3}\1`*[ \t]*$/gm
const CODE_WORDS = ['', 'json', 'jsonc']

/** The last prompt that a reply wrote as blocks code, to be saved with one click. */
export function findBlocksCode(text: string): string | null {
  const found = [...text.matchAll(FENCED_CODE)].flatMap(([, , info = '', body = '']) => {
    const [word = ''] = /^[\w-]*/.exec(info.trim()) ?? []
    const code = body.trim()
    return CODE_WORDS.includes(word.toLowerCase()) && parseBlocksCode(code).ok ? [code] : []
  })
  return found.at(-1) ?? null
}
