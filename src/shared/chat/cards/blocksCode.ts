/** What blocks code does to the prompt that it is for, as fields of that prompt. */

import type { BlockRef } from '../../items.ts'
import { type ComposeBlock, composePromptText } from '../../text/blocks.ts'
import { type BlocksCodeEntry, parseBlocksCode } from '../../text/blocksCode.ts'
import { asRead } from './asRead.ts'
import type { CardReader } from './CardReader.ts'
import { type FieldText, fieldTexts, listed, nameInWords, shownHeading } from './fieldTexts.ts'

type Fields = Readonly<Record<string, unknown>>
type Texts = { before: FieldText[]; after: FieldText[] }

const WORDS = ['name', 'type', 'tags', 'content'] as const

/** `stored` is the prompt so far, or null. Code that can't be read is shown as it is: it will be refused. */
export async function blocksCodeTexts(
  code: unknown,
  saveMode: unknown,
  stored: Fields | null,
  reader: CardReader,
): Promise<Texts> {
  const parsed = parseBlocksCode(String(code))
  if (!parsed.ok) return { before: [], after: await fieldTexts('code', code, reader) }
  const blocks = await Promise.all(parsed.entries.map((entry) => readEntry(entry, reader)))
  const texts: Texts = { before: [], after: [] }
  for (const [place, { entry, known, words }] of blocks.entries()) {
    const name = known?.name ?? words.name
    for (const field of WORDS) {
      // The list names the new ones, and a text of its own holds them all.
      if (!known && field === 'name') continue
      if (saveMode === 'static' && field === 'content') continue
      const [was, will] =
        field === 'content' ? asRead(known?.content, words.content) : [known?.[field], words[field]]
      for (const [side, value] of [
        ['before', was],
        ['after', will],
      ] as const) {
        if (entry.kind === 'reference' && entry[field] === undefined) continue
        const [text] = await fieldTexts(field, value, reader)
        const label = `${text!.label} of ${known ? '' : 'new '}block "${name}"`
        texts[side].push({ ...text!, key: `block ${place} ${field}`, label })
      }
    }
  }
  const ids = blocks.flatMap(({ entry }) => (entry.kind === 'reference' ? [entry.id] : []))
  const uses = { key: 'blockRefs', label: 'Blocks', ids }
  texts.after.unshift({ ...uses, text: listed(blocks.map(({ line }) => line)) })
  if (saveMode === 'static') {
    const settings = (await reader.read('/settings')) as Fields | null
    const text = composePromptText(
      blocks.map(({ words, entry }) => ({ ...words, ...headingOf(entry) })),
      settings ?? {},
    )
    texts.after.push(...(await fieldTexts('staticText', text, reader)))
  }
  if (stored) {
    for (const field of ['blockRefs', 'staticText']) {
      texts.before.push(...(await fieldTexts(field, stored[field], reader)))
    }
  }
  return texts
}

type Words = Pick<ComposeBlock, 'name' | 'type' | 'content'> & { tags: readonly string[] }

async function readEntry(entry: BlocksCodeEntry, reader: CardReader) {
  const heading = shownHeading(entry)
  const line = (...parts: (string | null)[]) =>
    [...parts, heading].filter((part) => part !== null).join(', ')
  const shared = entry.saveToLibrary ? 'from now on for every prompt' : null
  if (entry.kind === 'new') {
    return { entry, known: null, words: entry, line: line(`"${entry.name}"`, 'new', shared) }
  }
  const known = (await reader.item('block', entry.id)) as (Words & Fields) | null
  const { name = '', type = '', content = '', tags = [] } = known ?? {}
  // A block of the library is used as it is, whatever the code says about it.
  const given = known?.scopedToPromptId === null ? {} : wordsIn(entry)
  const words: Words = { name, type, content, tags, ...given }
  const isShared = known?.scopedToPromptId === null
  const named = await nameInWords('block', entry.id, reader)
  return { entry, known: known ?? null, words, line: line(named, isShared ? null : shared) }
}

function wordsIn(entry: BlocksCodeEntry): Partial<Words> {
  const given = WORDS.flatMap((field) =>
    entry[field] === undefined ? [] : [[field, entry[field]]],
  )
  return Object.fromEntries(given)
}

function headingOf({
  includeName = false,
  includeType = false,
}: BlocksCodeEntry): Omit<BlockRef, 'blockId'> {
  return { includeName, includeType }
}
