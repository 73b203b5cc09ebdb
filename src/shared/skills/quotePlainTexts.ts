import { isMap, parseDocument } from 'yaml'
import { quoteScalar } from './writeFrontMatter.ts'

/** Indentation with the dashes of a list, the name, and a value that begins on the same line. */
const FIELD = /^((?:- | )*)(\S.*?):[ \t]+(\S.*)$/

/**
 * Puts quotation marks around texts that YAML can't read without them, such as "Use when: …" or
 * "[file] [line]". Only a value on a single line is plain enough for that.
 */
export function quotePlainTexts(frontMatter: string): { text: string; fixes: string[] } {
  const lines = frontMatter.split('\n')
  const fixes: string[] = []
  /** What is indented deeper goes on with a value that began above. */
  let valueIndent = Number.POSITIVE_INFINITY
  const quoted = lines.map((line, index) => {
    if (isEmpty(line) || indentOf(line) > valueIndent) return line
    valueIndent = Number.POSITIVE_INFINITY
    const [, before = '', name = '', value = ''] = FIELD.exec(line.trimEnd()) ?? []
    const indent = value ? before.length : indentOf(line)
    const next = lines.slice(index + 1).find((next) => !isEmpty(next)) ?? ''
    if (indentOf(next) > indent) {
      const holdsFields = !value && line.trimEnd().endsWith(':')
      if (!holdsFields) valueIndent = indent
      return line
    }
    if (!value || !isPlainText(value)) return line
    fixes.push(`The text of ‘${name}’ needs quotation marks, so they were added.`)
    return `${before}${name}: ${quoteScalar(value)}`
  })
  return { text: quoted.join('\n'), fixes }
}

function isEmpty(line: string): boolean {
  return /^\s*(?:#|$)/.test(line)
}

function indentOf(line: string): number {
  return line.length - line.trimStart().length
}

/** Whether YAML can't read a value that doesn't look like anything but text. */
function isPlainText(value: string): boolean {
  const [sign] = value
  if ('&*!'.includes(sign)) return false // references and tags
  const isUnclosed = `"'`.includes(sign) && value.split(sign).length % 2 === 0
  if (isUnclosed) return false
  const options = { logLevel: 'error', uniqueKeys: false } as const
  const { errors, contents } = parseDocument(`x: ${value}`, options)
  if (errors.length > 0) return errors[0].code !== 'RESOURCE_EXHAUSTION'
  return isMap(contents) && contents.items.length > 1 // as of "[file]: its path"
}
