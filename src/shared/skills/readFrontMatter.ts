/*
 * Turns the YAML at the top of a Skill into its fields, its description and a list of the repairs
 * made on the way. readFrontMatter tries the text as it stands and, if that fails, once more with
 * quotation marks added. Each try parses the text, refuses errors, double names, references and
 * tags, and then reads the entries one by one. The helpers add to one shared list of fixes and
 * stop the reading by throwing UnreadableSkill. The refusals must come before the fields are read,
 * because the reading relies on a tree without them.
 */
import {
  type Document,
  isAlias,
  isCollection,
  isMap,
  isScalar,
  isSeq,
  LineCounter,
  type ParsedNode,
  parseDocument,
  visit,
  type YAMLError,
  type YAMLMap,
} from 'yaml'
import type { SkillFields } from '../items.ts'
import { SKILL_FRONT_MATTER_MAX } from './limits.ts'
import { quotePlainTexts } from './quotePlainTexts.ts'
import type { SkillMessage, SkillMessageField } from './skillBuild.ts'
import { yamlScalar } from './writeFrontMatter.ts'

/**
 * The description stands beside the fields, not in them. A name that is absent is an empty string,
 * so checking for it is left to the caller.
 */
export type FrontMatter = {
  fields: SkillFields
  description: string
  /** What was changed while reading, in words. */
  fixes: string[]
}

/** Stops the reading with the problem that the person is told. */
export class UnreadableSkill extends Error {
  readonly problem: SkillMessage

  constructor(code: string, message: string, field?: SkillMessageField) {
    super(message)
    // Without a field the problem has no such property at all, rather than one that is undefined.
    this.problem = field ? { code, field, message } : { code, message }
  }
}

/** The fields that a Skill knows; every other one is kept as an extra field. */
const KNOWN_KEYS = ['name', 'description', 'license', 'compatibility', 'metadata', 'allowed-tools']

/**
 * Turns a position in the text into a line number, counted from 1.
 */
type LineAt = (offset: number) => number

/** Reads the lines between the two `---` lines, or throws `UnreadableSkill`. */
export function readFrontMatter(text: string): FrontMatter {
  // Measured before parsing, so a text that is too long costs no parse.
  if (text.length > SKILL_FRONT_MATTER_MAX) {
    throw new UnreadableSkill(
      'front-matter-too-long',
      'The front matter is over 20,000 characters, which is too long for a Skill.',
    )
  }
  try {
    return readStrictly(text)
  } catch (problem) {
    // If there is nothing to quote, a second try would fail the same way, so the first problem is
    // thrown on.
    const quoted = quotePlainTexts(text)
    if (quoted.fixes.length === 0) throw problem
    // May throw as well; the person is then told the problem of the quoted text, not the first
    // one.
    const read = readStrictly(quoted.text)
    return { ...read, fixes: [...quoted.fixes, ...read.fixes] }
  }
}

function readStrictly(text: string): FrontMatter {
  // The parser notes the line starts here while it reads, so lineAt gives useful answers only
  // after parseDocument has run.
  const lineCounter = new LineCounter()
  const lineAt = (offset: number) => lineCounter.linePos(offset).line
  const document = parseDocument(text, {
    version: '1.2',
    schema: 'core',
    logLevel: 'error',
    lineCounter,
    uniqueKeys: false, // it compares each name with all others; `refuseDoubleNames` is quick
  })
  // parseDocument collects errors instead of throwing them, so without this call a half-read tree
  // would be taken for a good one.
  refuseErrors(document, lineAt)
  refuseDoubleNames(document, lineAt)
  refuseReferencesAndTags(document, lineAt)

  // A text that is empty or holds nothing but comments has no contents. It reads as a Skill
  // without a name, not as an error.
  if (document.contents === null) return { fields: { name: '' }, description: '', fixes: [] }
  if (isMap(document.contents)) return readFields(document.contents, document, lineAt)
  throw new UnreadableSkill(
    'front-matter-not-fields',
    'The front matter must be a list of fields, such as name: and description:.',
  )
}

function unreadableLine(line: number, reason: string, code = 'front-matter-unreadable') {
  return new UnreadableSkill(code, `Line ${line} of the front matter can't be read: ${reason}.`)
}

const NO_TAGS = "tags (a word starting with !) can't be used"
const NO_REFERENCES = "aliases and anchors (& and *) can't be used"

function refuseErrors({ errors, warnings }: Document.Parsed, lineAt: LineAt): void {
  // An error may come without a line of its own; its offset then gives the line.
  const lineOf = (error: YAMLError) => error.linePos?.[0].line ?? lineAt(error.pos[0])
  const [error] = errors
  if (error) throw unreadableLine(lineOf(error), reasonFor(error))
  // To the parser a tag it doesn't know is just a warning, so it would not stop the reading by
  // itself.
  const unknownTag = warnings.find((warning) => warning.code === 'TAG_RESOLVE_FAILED')
  if (unknownTag) throw unreadableLine(lineOf(unknownTag), NO_TAGS)
}

/**
 * Each map has its own set of names, so a name inside metadata may repeat one of the top level.
 * The parser's own check for this is switched off in readStrictly, and without this one a later
 * entry would silently replace an earlier one.
 */
function refuseDoubleNames(document: Document.Parsed, lineAt: LineAt): void {
  visit(document, {
    Map(_key, { items }) {
      const names = new Set<string>()
      for (const { key } of items) {
        // Lists and maps used as names are refused later, where the entries are read.
        if (!isScalar(key)) continue
        // Names are compared as text, because they end up as property names: 1 and "1" would fall
        // together.
        const name = String(key.value)
        if (names.has(name)) {
          throw unreadableLine(lineAt(key.range?.[0] ?? 0), 'a field name is used twice')
        }
        names.add(name)
      }
    },
  })
}

function refuseReferencesAndTags(document: Document.Parsed, lineAt: LineAt): void {
  visit(document, {
    Node(_key, node) {
      const line = lineAt(node.range?.[0] ?? 0)
      if (isAlias(node) || node.anchor) throw unreadableLine(line, NO_REFERENCES)
      // A tag the parser knows, such as !!str, raises no warning in refuseErrors, so it is caught
      // here.
      if (node.tag) throw unreadableLine(line, NO_TAGS)
    },
  })
}

/** An error of the YAML reader in plain words. */
function reasonFor(error: Pick<YAMLError, 'code' | 'message'>): string {
  switch (error.code) {
    case 'TAB_AS_INDENT':
      return 'a tab was used where spaces are needed'
    case 'MULTIPLE_DOCS':
      return 'a line of three dots or dashes ends it too early'
    case 'RESOURCE_EXHAUSTION':
      return 'its values are nested too deeply'
    case 'BAD_INDENT':
    case 'BAD_DIRECTIVE':
      return "the indentation doesn't line up"
    case 'BAD_ALIAS':
      return "aliases (a name starting with *) can't be used"
    case 'MISSING_CHAR':
    case 'UNEXPECTED_TOKEN':
      return 'a character is missing or in the wrong place (a closing quote, for example)'
    case 'MULTILINE_IMPLICIT_KEY':
      return 'a field name must be on one line and end with a colon'
    case 'BLOCK_AS_IMPLICIT_KEY':
      return 'a text with a colon in it must stand in quotation marks'
    case 'BLOCK_IN_FLOW':
    case 'BAD_COLLECTION_TYPE':
      return "the values can't be arranged that way"
    default: {
      const [firstLine = ''] = error.message.split('\n')
      const reason = firstLine.replace(/ at line \d+, column \d+:?$/, '')
      return reason.charAt(0).toLowerCase() + reason.slice(1)
    }
  }
}

/**
 * Sorts the entries into known fields and extra ones. The order of the entries doesn't matter, and
 * double names have been refused before, so no field is set twice.
 */
function readFields(map: YAMLMap.Parsed, document: Document, lineAt: LineAt): FrontMatter {
  const fields: SkillFields = { name: '' }
  let description = ''
  const extra: [string, unknown][] = []
  const fixes: string[] = []

  for (const { key, value } of map.items) {
    const name = nameOf(key)
    if (name === null) throw notAName(key, lineAt)
    if (!KNOWN_KEYS.includes(name)) {
      // Has to come before plainValue: after the conversion 1.10 is the number 1.1 and the way it
      // was written is lost.
      if (value) keepNumbersAsWritten(name, value, fixes)
      extra.push([name, value ? plainValue(value, document, lineAt) : null])
      continue
    }
    // A known field left empty counts as absent: after "license:" there is no license, and the
    // name stays an empty string. An extra field left empty is kept as null instead.
    if (isNone(value)) continue
    if (name === 'name') fields.name = readText(name, value, fixes)
    if (name === 'description') description = readText(name, value, fixes)
    if (name === 'license') fields.license = readText(name, value, fixes)
    if (name === 'compatibility') fields.compatibility = readText(name, value, fixes)
    if (name === 'allowed-tools') fields.allowedTools = readAllowedTools(value, fixes)
    if (name === 'metadata') {
      const metadata = readMetadata(value, document, lineAt, fixes)
      // An empty map leaves metadata unset, like a field that isn't there.
      if (metadata.length > 0) fields.metadata = Object.fromEntries(metadata)
    }
  }
  if (extra.length > 0) fields.extra = Object.fromEntries(extra)
  return { fields, description, fixes }
}

function notAName(key: ParsedNode, lineAt: LineAt) {
  const line = lineAt(key.range[0])
  return unreadableLine(line, 'a field name must be plain text', 'front-matter-not-fields')
}

/** Version 1.10 isn't 1.1: a number that would be written otherwise is kept as text. */
function keepNumbersAsWritten(name: string, value: ParsedNode, fixes: string[]): void {
  visit(value, {
    Scalar(_key, node) {
      if (typeof node.value !== 'number' || node.source === yamlScalar(node.value)) return
      // Changes the node inside the tree, so the later conversion to plain values picks up the
      // text.
      node.value = sourceText(node)
      fixes.push(notText(name, sourceText(node)))
    },
  })
}

/** Refuses lists and maps as names: nested, they take longer to write out with every level. */
function plainValue(value: ParsedNode, document: Document, lineAt: LineAt): unknown {
  visit(value, {
    Pair(_key, { key }) {
      if (isCollection(key)) throw notAName(key as ParsedNode, lineAt)
    },
  })
  // Aliases were refused earlier, so there is nothing here that could be expanded many times over.
  return value.toJS(document)
}

/** The name of an entry; null when it has none or a whole list or map in its place. */
function nameOf(key: ParsedNode): string | null {
  // An entry such as ": x" has a key that is null and was written with no characters. In "null: x"
  // the source is there, so its name is the text 'null'.
  const isMissing = isScalar(key) && key.value === null && key.source === ''
  return isScalar(key) && !isMissing ? String(key.value) : null
}

/**
 * An empty value comes in two shapes: no node at all, or a scalar that is null, as after "name:"
 * or "name: ~".
 */
function isNone(value: ParsedNode | null): value is null {
  return value === null || (isScalar(value) && value.value === null)
}

function readText(key: string, value: ParsedNode, fixes: string[]): string {
  if (!isScalar(value)) {
    // Of the keys read here only allowed-tools is spelled differently from its message field, so
    // the cast does for the others.
    const field = key === 'allowed-tools' ? 'allowedTools' : (key as SkillMessageField)
    throw new UnreadableSkill(`${key}-not-text`, `${key} must be text.`, field)
  }
  if (typeof value.value === 'string') return value.value
  // Reached by numbers and booleans: "name: 2024" gives the text 2024 and a fix that tells the
  // person.
  const text = sourceText(value)
  fixes.push(notText(key, text))
  return text
}

function notText(name: string, text: string): string {
  return `‘${name}’ was not text, so it was kept as ‘${text}’.`
}

/** The value as written: "1.50" stays "1.50". */
function sourceText(value: { source?: string; value: unknown }): string {
  return (value.source ?? String(value.value)).trim()
}

/**
 * Takes a text or a list, so [Read, Grep] becomes "Read Grep". A list or map inside the list isn't
 * a scalar, so readText refuses it.
 */
function readAllowedTools(value: ParsedNode, fixes: string[]): string {
  if (!isSeq(value)) return readText('allowed-tools', value, fixes)
  const tools = value.items.map((item) =>
    isScalar(item) ? item.value : readText('allowed-tools', item, fixes),
  )
  fixes.push('allowed-tools was a list, so it was joined with spaces.')
  return tools.join(' ')
}

/**
 * Gives pairs and not an object, so the caller can see by the length whether there are any.
 */
function readMetadata(
  value: ParsedNode,
  document: Document,
  lineAt: LineAt,
  fixes: string[],
): [string, string][] {
  const refusal = (message: string) =>
    new UnreadableSkill('metadata-not-fields', message, 'metadata')
  if (!isMap(value)) throw refusal('metadata must be a list of name: value pairs.')

  return value.items.map((entry) => {
    const name = nameOf(entry.key)
    if (name === null) throw refusal('Each metadata name must be plain text.')
    // The name is kept with an empty text, unlike a known field without a value, which is dropped.
    if (isNone(entry.value)) return [name, '']
    if (isScalar(entry.value) && typeof entry.value.value === 'string') {
      return [name, entry.value.value]
    }
    // A number stays as written, so 1.50 gives "1.50". A list or map becomes JSON: {a: 1} gives
    // {"a":1}. Both are reported as a fix.
    const text = isScalar(entry.value)
      ? sourceText(entry.value)
      : JSON.stringify(plainValue(entry.value, document, lineAt))
    fixes.push(`The metadata value for ‘${name}’ was not text, so it was kept as ‘${text}’.`)
    return [name, text]
  })
}
