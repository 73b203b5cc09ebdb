/**
 * Writes a Skill's front matter. Its form is fixed to the character, so that an
 * unchanged Skill always gives the same file: a YAML library would not promise that.
 */

import type { SkillFields } from '../items.ts'

/** YAML reads these words as something other than text. */
const YAML_RESERVED_WORDS = new Set([
  'true',
  'false',
  'null',
  'y',
  'n',
  'yes',
  'no',
  'on',
  'off',
  '~',
])
const CONTROL = '\\u0000-\\u001f\\u007f-\\u009f\\u2028\\u2029\\ufeff'
const NEVER_PLAIN = new RegExp(`["'${CONTROL}]`)
const ESCAPED = new RegExp(`["\\\\${CONTROL}]`, 'g')
const DATE_START = /^[0-9]{4}-[0-9]{1,2}-[0-9]{1,2}/

/** Blocks nested deeper than this are written on one line, as JSON, which YAML reads too. */
const MAX_BLOCK_DEPTH = 100

/** The front matter with both `---` lines, ending in a line feed. */
export function emitFrontMatter(fields: SkillFields, description: string): string {
  const metadata = Object.entries(fields.metadata ?? {})
  const lines = [
    '---',
    ...textField('name', fields.name),
    ...textField('description', description),
    ...textField('license', fields.license),
    ...textField('compatibility', fields.compatibility),
    ...(metadata.length > 0 ? ['metadata:'] : []),
    ...metadata.map(([name, value]) => `  ${yamlString(name)}: ${quoteScalar(value)}`),
    ...textField('allowed-tools', fields.allowedTools),
  ]
  // Readers refuse a text that has a field twice.
  const extra = Object.entries(fields.extra ?? {}).filter(
    ([key]) => !lines.some((line) => line.startsWith(`${yamlString(key)}:`)),
  )
  lines.push(...emitMapLines(Object.fromEntries(extra)), '---')
  return `${lines.join('\n')}\n`
}

function textField(key: string, value: string | undefined): string[] {
  return value ? [`${key}: ${yamlString(value)}`] : []
}

function emitMapLines(map: object, depth = 0): string[] {
  return Object.entries(map).flatMap(([key, value]) =>
    emitEntryLines(yamlString(key), value, depth),
  )
}

/** One entry of a map, under its key as written. */
function emitEntryLines(key: string, value: unknown, depth = 0): string[] {
  const start = `${indent(depth)}${key}:`
  return isBlock(value, depth)
    ? [start, ...emitBlockLines(value, depth + 1)]
    : [`${start} ${inlineValue(value)}`]
}

function emitListLines(list: readonly unknown[], depth = 0): string[] {
  return list.flatMap((item) => {
    const start = `${indent(depth)}- `
    if (!isBlock(item, depth)) return start + inlineValue(item)
    const [first = '', ...rest] = emitBlockLines(item, depth + 1)
    return [start + first.slice(start.length), ...rest]
  })
}

function emitBlockLines(value: object, depth: number): string[] {
  return Array.isArray(value) ? emitListLines(value, depth) : emitMapLines(value, depth)
}

function isBlock(value: unknown, depth: number): value is object {
  return isCollection(value) && Object.keys(value).length > 0 && depth < MAX_BLOCK_DEPTH
}

function inlineValue(value: unknown): string {
  return isCollection(value) ? JSON.stringify(value) : yamlScalar(value)
}

function isCollection(value: unknown): value is object {
  return typeof value === 'object' && value !== null
}

function indent(depth: number): string {
  return '  '.repeat(depth)
}

export function yamlScalar(value: unknown): string {
  if (value === null || value === undefined) return 'null'
  if (typeof value === 'string') return yamlString(value)
  if (typeof value === 'boolean') return String(value)
  if (typeof value !== 'number') return quoteScalar(String(value))
  if (Number.isNaN(value)) return '.nan'
  if (Number.isFinite(value)) return String(value)
  return value > 0 ? '.inf' : '-.inf'
}

function yamlString(text: string): string {
  return isPlainSafe(text) ? text : quoteScalar(text)
}

/** Whether every YAML reader takes the text for the same text without quotes. */
function isPlainSafe(text: string): boolean {
  return (
    text === text.trim() &&
    /^[\p{L}\p{N}]/u.test(text) &&
    (!/^\p{N}/u.test(text) || /\s/.test(text)) &&
    !DATE_START.test(text) &&
    !NEVER_PLAIN.test(text) &&
    !text.includes(': ') &&
    !text.includes(' #') &&
    !text.endsWith(':') &&
    !YAML_RESERVED_WORDS.has(text.toLowerCase())
  )
}

export function quoteScalar(text: string): string {
  return `"${text.replace(ESCAPED, escapeCharacter)}"`
}

function escapeCharacter(character: string): string {
  if (character === '"' || character === '\\') return `\\${character}`
  if (character === '\n') return '\\n'
  if (character === '\t') return '\\t'
  return `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`
}
