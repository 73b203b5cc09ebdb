/*
 * Builds the text of SKILL.md from a Skill's fields and either its instructions or its blocks.
 * `prepare` does the writing: it fills variables, composes the body and puts the front matter
 * before it; `buildSkillMd` then has the result checked and returns both together. In stored mode
 * comments and variables stay as they are, and otherwise comments go first and variables are
 * filled after. `skillBlockNotes` stands by itself and words what became of the blocks.
 */
import type { SkillFields } from '../items.ts'
import { isPlainLine } from '../markdown/lineKinds.ts'
import { sealPlainSigns } from '../markdown/pastedText.ts'
import { writtenText } from '../markdown/writtenText.ts'
import { tidyBlockContent } from '../text/blocks.ts'
import { stripComments } from '../text/comments.ts'
import { addName } from '../text/variables.ts'
import { checkPrepared } from './checkSkill.ts'
import type { PreparedSkill, SkillBuild, SkillBuildInput } from './skillBuild.ts'
import { emitFrontMatter } from './writeFrontMatter.ts'

export function buildSkillMd(input: SkillBuildInput): SkillBuild {
  // The checks get the prepared Skill, so they can judge the filled text as well as the input.
  const prepared = prepare(input)
  return {
    text: prepared.text,
    folderName: input.fields.name,
    unresolved: prepared.unresolved,
    ...checkPrepared(input, prepared),
  }
}

function prepare(input: SkillBuildInput): PreparedSkill {
  // A missing mode counts as finished too.
  const finished = input.mode !== 'stored'
  // Shared by all calls of `fill` below, so it gathers names from the description first, then the
  // fields, then the body.
  const unresolved = new Map<string, string>()
  const fill = (text: string): string => {
    if (!finished || !input.fill || text === '') return text
    const filled = input.fill(text)
    for (const name of filled.unresolved) addName(unresolved, name)
    return filled.text
  }

  const description = fill(input.description)
  const fields = fillFields(input.fields, fill)
  const composed = input.form === 'dynamic' ? composeBlocks(input, finished, fill) : null
  // Must be `??` and not `||`: a dynamic Skill without a title or blocks composes to an empty
  // text, which must not fall back to the static instructions. For static ones, comments are
  // removed before filling, so a variable inside a comment is not looked up.
  const instructions = composed?.instructions ?? fill(staticInstructions(input, finished))
  const frontMatter = emitFrontMatter(fields, description)
  const tail = finished ? withoutFinalLineFeeds(instructions) : instructions
  // For blocks the number added decides, since the title alone already makes the composed text
  // more than empty.
  return {
    fields,
    description,
    instructions,
    noInstructions: composed ? composed.blocksAdded === 0 : instructions.trim() === '',
    unresolved: [...unresolved.values()],
    frontMatter,
    text: tail === '' ? frontMatter : `${frontMatter}\n${tail}\n`,
  }
}

/** The name stays: it is the name of a folder. */
function fillFields(fields: SkillFields, fill: (text: string) => string): SkillFields {
  // A copy, so the caller's fields stay unchanged. `extra` is carried over without filling, and so
  // are the names in `metadata`.
  const filled = { ...fields }
  if (fields.license !== undefined) filled.license = fill(fields.license)
  if (fields.compatibility !== undefined) filled.compatibility = fill(fields.compatibility)
  if (fields.metadata) {
    const entries = Object.entries(fields.metadata)
    filled.metadata = Object.fromEntries(entries.map(([name, value]) => [name, fill(value)]))
  }
  if (fields.allowedTools !== undefined) filled.allowedTools = fill(fields.allowedTools)
  return filled
}

function staticInstructions({ instructions = '' }: SkillBuildInput, finished: boolean): string {
  const text = instructions.replaceAll('\r\n', '\n')
  return finished ? stripComments(text) : text
}

function withoutFinalLineFeeds(text: string): string {
  let end = text.length
  // Ends on a text of line feeds alone too, as `text[-1]` is undefined. Spaces at the end are
  // kept.
  while (text[end - 1] === '\n') end -= 1
  return text.slice(0, end)
}

/** The item's name as the title, then the blocks; plain text without a heading runs on as one section. */
function composeBlocks(
  { itemName, blocks = [] }: SkillBuildInput,
  finished: boolean,
  fill: (text: string) => string,
): { instructions: string; blocksAdded: number } {
  const title = sealPlainSigns(oneLine(itemName))
  // `last` is the piece written most recently, already filled. Without a title it is empty, and
  // the first block then gets no line feed before it.
  let last = fill(writtenText(title && `# ${title}`))
  let instructions = last
  let blocksAdded = 0
  for (const block of blocks) {
    const stored = block.content.replaceAll('\r\n', '\n')
    const content = tidyBlockContent(finished ? stripComments(stored) : stored)
    // A block left empty, for instance by the removal of its comments, is skipped with its heading
    // and is not counted.
    if (content === '') continue

    const heading = block.includeName && sealPlainSigns(oneLine(block.name))
    const piece = fill(writtenText(heading ? `## ${heading}\n\n${content}` : content))
    // Compares the pieces after filling, because a variable's value can bring in a list or table
    // that the stored text doesn't show.
    if (instructions !== '') instructions += isPlainMeeting(last, piece) ? '\n' : '\n\n'
    instructions += piece
    last = piece
    blocksAdded += 1
  }
  return { instructions, blocksAdded }
}

/** A list, table or quote would take in the text right below it, and a line of dashes the one above. */
function isPlainMeeting(above: string, below: string): boolean {
  const blankLine = /\n[ \t]*\n/
  // Only the paragraphs that touch are tested. Of ‘Be kind.\n\nAlways.’ just ‘Always.’ counts, so
  // a list further up doesn't matter, but one line that isn't plain on either side is enough for a
  // blank line.
  const last = above.trimEnd().split(blankLine).at(-1) ?? ''
  const [first] = below.split(blankLine, 1)
  return `${last}\n${first}`.split('\n').every(isPlainLine)
}

function oneLine(text: string): string {
  // Trims each line and drops the empty ones: ‘First \n part’ becomes ‘First part’. A heading must
  // fit on one line, or the rest of the name would fall into the text below it.
  const lines = text.split(/[\r\n\u2028\u2029]/).map((line) => line.trim())
  return lines.filter((line) => line !== '').join(' ')
}

type BlockNotesInput = {
  /** One name for each use of an archived block. */
  archivedNames: readonly string[]
  removed: readonly { name: string | null }[]
  /** Blocks of a library that is out of reach. */
  unavailable?: readonly unknown[]
}

/** What happened to the blocks of a dynamic Skill, in words. */
export function skillBlockNotes({ archivedNames, removed, unavailable = [] }: BlockNotesInput) {
  const notes = archivedNames.map((name) => `The block ‘${name}’ is archived. Its text is used.`)
  for (const { name } of removed) {
    notes.push(
      name === null
        ? 'A block is no longer in your library, so a note saying so is in its place.'
        : `The block ‘${name}’ was deleted, so a note saying so is in its place.`,
    )
  }
  if (unavailable.length === 1) {
    notes.push(
      "A block is in a library that can't be read right now, so a note saying so is in its place.",
    )
  }
  if (unavailable.length > 1) {
    notes.push(
      `${unavailable.length} blocks are in a library that can't be read right now, ` +
        'so a note saying so is in their place.',
    )
  }
  return notes
}
