import { AppError } from '../../shared/errors.ts'
import type { ListDelta, ListedBlock, ListedPrompt } from '../../shared/items.ts'
import { getBlockVersions, getEmbeddedBlocks } from '../library/blocks/blocks.ts'
import { withBlockLibraryFields } from '../library/libraryFields.ts'
import {
  allVersionCounts,
  listNews,
  startWholeList,
  versionCountNews,
  type WindowList,
} from '../library/lists/listNews.ts'
import {
  blocksSince,
  listBlocks,
  listPrompts,
  promptsSince,
  variablesSince,
  versionCountsSince,
} from '../library/lists/listReads.ts'
import { ownPromptsUsing } from '../library/prompts/keptTexts.ts'
import { getPromptVersions, getVersionCounts } from '../library/prompts/promptVersions.ts'
import { searchLibrary } from '../library/search/search.ts'
import { textsFromAi } from '../library/textsFromAi.ts'
import {
  getUnresolvedVariables,
  getVariablesWithUsedBy,
  getVariableWithUsedBy,
  unresolvedNews,
  wholeUnresolvedNews,
} from '../library/variables/variableReports.ts'
import { listWebHistory } from '../web/webHistory.ts'

/** A list that goes out while it is still read; with a cursor, as a `ListDelta` holds it. */
type LongList<Item> = { cursor?: string; slices: Iterable<Item[]> }

/** From here on the whole list is the shorter way: it goes out while it is read. */
const MANY_CHANGES = 2000

const LONG_TEXTS_IN_LINE = 10

/** For items with long texts, which together may be more than one string can hold. */
function inLines<Item>(items: readonly Item[]): LongList<Item> {
  const slices = function* () {
    for (let start = 0; start < items.length; start += LONG_TEXTS_IN_LINE) {
      yield items.slice(start, start + LONG_TEXTS_IN_LINE)
    }
  }
  return { slices: slices() }
}

/** What takes long in a large library. What these are given and give must be plain data. */
const READS = {
  blocks: (libraryIds: readonly string[], archived: boolean): LongList<ListedBlock> => ({
    slices: listBlocks(libraryIds, archived),
  }),
  embeddedBlocks: (libraryIds: readonly string[]) =>
    withBlockLibraryFields(getEmbeddedBlocks(libraryIds)),
  prompts: (libraryIds: readonly string[], archived: boolean): LongList<ListedPrompt> => ({
    slices: listPrompts(libraryIds, archived),
  }),
  news: <Name extends WindowList>(name: Name, cursor: string) =>
    listNews(name, cursor, MANY_CHANGES) ?? startWholeList(name),
  versionCountNews: (cursor: string) =>
    versionCountNews(cursor, MANY_CHANGES) ?? allVersionCounts(),
  unresolvedNews: (cursor: string) => unresolvedNews(cursor, MANY_CHANGES) ?? wholeUnresolvedNews(),
  blocksSince,
  promptsSince,
  variablesSince,
  blockVersions: (id: string, libraryId: string) => inLines(getBlockVersions(id, libraryId)),
  promptVersions: (id: string, libraryId: string) => inLines(getPromptVersions(id, libraryId)),
  versionCounts: getVersionCounts,
  versionCountsSince,
  variables: getVariablesWithUsedBy,
  variable(id: string, libraryId: string) {
    const variable = getVariableWithUsedBy(id, libraryId)
    if (!variable) throw new AppError(404, 'Variable not found')
    return variable
  },
  unresolvedVariables: getUnresolvedVariables,
  search: searchLibrary,
  textsFromAi,
  ownPromptsUsing,
  webHistory: listWebHistory,
}
export type ReadName = keyof typeof READS
export type ReadArguments<Name extends ReadName> = Parameters<(typeof READS)[Name]>

/** What the read's JSON holds. */
export type ReadAnswer<Name extends ReadName> = Written<ReturnType<(typeof READS)[Name]>>
type Written<Result> =
  Result extends LongList<infer Item>
    ? Result extends { cursor: string }
      ? ListDelta<Item>
      : Item[]
    : Result

/** The JSON of a read's answer, in pieces: of a long list, a line for each slice. */
export function* writeRead<Name extends ReadName>(
  name: Name,
  args: ReadArguments<Name>,
): Generator<string> {
  const read = READS[name] as (...args: ReadArguments<Name>) => unknown
  const answer = read(...args)
  if (!isLongList(answer)) {
    yield JSON.stringify(answer)
    return
  }
  const { cursor, slices } = answer
  yield cursor === undefined ? '[' : `{"cursor":${JSON.stringify(cursor)},"full":true,"items":[`
  let separator = '\n'
  for (const slice of slices) {
    if (slice.length === 0) continue
    yield separator + JSON.stringify(slice).slice(1, -1)
    separator = ',\n'
  }
  yield cursor === undefined ? '\n]' : '\n]}'
}

function isLongList(answer: unknown): answer is LongList<unknown> {
  return answer instanceof Object && 'slices' in answer
}
