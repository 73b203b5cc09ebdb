/*
 * Times the work behind a list of the library: searching, sorting and collecting the values of a
 * filter, with no page involved. The lists are made up from the index alone, so that each run gets
 * the same ones. Each job runs beside the same work on bare strings, which shows what the entries
 * and columns add to it. `createLargeLists` also feeds the benchmarks that show such a library in
 * a page.
 */
import type { Folder, ListedBlock } from '../src/shared/items.ts'
import { distinctColumnValues, sortRows } from '../src/ui/foundation/table/columns.ts'
import { artifactColumns } from '../src/ui/library/browser/columns.ts'
import { toEntries } from '../src/ui/library/entries/entries.ts'
import { matchesQuery } from '../src/ui/library/entries/entrySearch.ts'
import type { Report } from './report.ts'

const BLOCKS = 10_000
const FOLDERS = 2_000
const WORDS = 'answer customer research assistant support agent example reply refund policy'.split(
  ' ',
)

/** What typing, sorting and filtering cost in a list, apart from drawing one page of it. */
export async function benchBrowsing(report: Report): Promise<void> {
  const { blocks, folders } = createLargeLists()
  const entries = toEntries(blocks, [])
  const columns = artifactColumns(folders)
  const texts = blocks.map(({ content }) => content.toLowerCase())

  const sources = { folders, blocks, withTags: true }
  await report(
    'search 10,000 items for "refund p"',
    () => entries.filter((entry) => matchesQuery(entry, 'refund p', sources)),
    () => texts.filter((text) => text.includes('refund p')),
    'one look at their bare texts',
  )
  await report(
    'the first search, which puts their texts together',
    () => {
      // A new object with a new array of folders on each run, so that nothing kept for the earlier
      // ones by identity can serve again.
      const fresh = { ...sources, folders: [...folders] }
      return entries.filter((entry) => matchesQuery(entry, 'refund p', fresh))
    },
    () => blocks.map(({ content }) => content.toLowerCase()),
    'their bare texts in lower case',
  )

  // Its keys are those of the columns below, so that one key picks both a column and its bare
  // values.
  const bareValues = {
    name: entries.map(({ name }) => name),
    rating: entries.map(({ data }) => String(data.rating)),
    location: entries.map(({ data }) => String(data.folderId)),
    updatedAt: entries.map(({ data }) => data.updatedAt),
  }
  for (const key of ['name', 'rating', 'location', 'updatedAt'] as const) {
    await report(
      `sort 10,000 items by ${key}`,
      () => sortRows(entries, columns[key], 'desc'),
      () => bareValues[key].toSorted(),
      'the bare values, sorted',
    )
  }
  for (const key of ['name', 'location', 'updatedAt'] as const) {
    await report(
      `list the values of the ${key} filter`,
      () => distinctColumnValues(entries, columns[key]),
      () => [...new Set(bareValues[key])].sort(),
      'the bare values, each once, sorted',
    )
  }
}

/** A library of 10,000 blocks in 2,000 folders, as the interface holds it. */
export function createLargeLists() {
  return {
    blocks: Array.from({ length: BLOCKS }, (_, index) => createBlock(index)),
    folders: Array.from({ length: FOLDERS }, (_, index) => createFolder(index)),
  }
}

function createBlock(index: number): ListedBlock {
  const word = (step: number) => WORDS[(index * step) % WORDS.length]
  // 7919 shares no factor with 10,000, so each number from 0 to 9,999 turns up once, out of order.
  // Block 1 is "reply assistant 7919", block 2 "support example 5838".
  const name = `${word(7)} ${word(3)} ${(index * 7919) % BLOCKS}`
  return {
    id: `block ${index}`,
    libraryId: 'local',
    type: index % 3 === 0 ? 'Role' : 'Task',
    name,
    content: `${name} Write for the reader, in plain words and without any praise. `.repeat(10),
    tags: [word(1)!],
    folderId: index % 5 === 0 ? null : `folder ${index % FOLDERS}`,
    archivedAt: null,
    rating: index % 6 || null,
    favorite: index % 9 === 0,
    scopedToPromptId: null,
    createdAt: new Date(Date.UTC(2024, 0, 1, index)).toISOString(),
    updatedAt: new Date(Date.UTC(2025, 0, 1, index)).toISOString(),
    teamRating: null,
    createdBy: null,
    createdViaAiApp: false,
    updatedBy: null,
    updatedViaAiApp: false,
  }
}

/** Ten at the top; each of the others lies in an earlier one. */
function createFolder(index: number): Folder {
  return {
    id: `folder ${index}`,
    libraryId: 'local',
    name: `Folder ${index}`,
    parentId: index < 10 ? null : `folder ${Math.floor(index / 10)}`,
    createdAt: '2026-01-01T00:00:00.000Z',
    updatedAt: '2026-01-01T00:00:00.000Z',
  }
}
