import assert from 'node:assert/strict'
import {
  deleteBlock,
  setBlockArchived,
  updateBlock,
} from '../../../src/main/library/blocks/blocks.ts'
import { deleteFolder } from '../../../src/main/library/deleteFolder.ts'
import { updateFolder } from '../../../src/main/library/folders.ts'
import { deletePrompt, updatePrompt } from '../../../src/main/library/prompts/prompts.ts'
import { restoreDeletedItem } from '../../../src/main/library/recentlyDeleted.ts'
import { getDb } from '../../../src/main/storage/database.ts'
import { readText } from '../../../src/main/storage/encryption.ts'
import { withTransaction } from '../../../src/main/storage/transactions.ts'
import {
  exampleRows,
  type Line,
  openTestPc,
  takeLine,
  writeLines,
} from '../../../src/main/sync/changes/testPcs.ts'
import { Random } from '../../support/random.ts'
import { passRefusal } from './work.ts'

/**
 * Others change a handful of items, somebody edits the same ones here, and some of that is written
 * while more arrives. Whoever hears of it all in another order must end with the same. There are
 * few items and many clashes, and thousands of these stories take a minute.
 */
export async function proveStories(stories: number, firstSeed = 1) {
  const ends: (() => void)[] = []
  try {
    await openTestPc({ after: (end) => ends.push(end) })
    const rows = exampleRows()
    for (let seed = firstSeed; seed < firstSeed + stories; seed++) {
      undoing(() => new Story(seed, rows).play())
    }
  } finally {
    for (const end of ends) end()
  }
}

const UNDONE = new Error()

function undoing(play: () => void) {
  try {
    withTransaction(getDb(), () => {
      play()
      throw UNDONE
    })
  } catch (error) {
    if (error !== UNDONE) throw error
  }
}

const SECOND_MS = 1000
const HOUR_MS = 3600 * SECOND_MS
const CHANGES = 6
const FOLDERS = ['folder1', 'folder2', 'folder3']
const PATHS = ['a.md', 'b.md']
/** The other computer is played on this one too: its things have ids that begin with this. */
const OTHER = 'other '

class Story {
  readonly #seed: number
  readonly #random: Random
  /** Ana's own with her other computers, or the team's with Dan and Eva. */
  readonly #library: 'local' | 'team'
  readonly #rows: ReadonlyMap<string, object>
  readonly #lines: Line[] = []
  readonly #log: string[] = []
  readonly #began = Date.now() - CHANGES * SECOND_MS
  /** The latest time that was written or seen here. */
  #lastSeen = this.#began

  constructor(seed: number, rows: ReadonlyMap<string, object>) {
    this.#seed = seed
    this.#random = new Random(seed)
    this.#library = this.#random.pick(['local', 'team'])
    this.#rows = rows
  }

  play() {
    for (let number = 1; number <= CHANGES; number++) {
      this.#arrive(this.#change(number))
      while (this.#random.chance(0.4)) this.#workHere(`mine ${this.#log.length}`)
      if (this.#random.chance(0.25)) this.#write()
    }
    // What is written may give something more to write.
    for (let round = 0; round < 3; round++) this.#write()
    const ids = new Set(this.#lines.map(({ payload }) => String(JSON.parse(payload).id)))
    this.#tellOther(ids)
    assert.deepEqual(
      present(ids, OTHER),
      present(ids),
      `Story ${this.#seed}:\n${this.#log.join('\n')}`,
    )
  }

  /** Each is by another computer, so they may come in any order. */
  #change(number: number): Line {
    const random = this.#random
    const text = `text ${number}`
    // No two changes are of the same moment, however fast the story goes.
    const at = this.#began + number * SECOND_MS + random.pick([-1, -0.5, 0, 0.5, 1]) * HOUR_MS
    const ts = new Date(at).toISOString()
    const place = random.pick([null, ...FOLDERS])
    const isDeleted = random.chance(0.25)
    const [kind, id, values] = random.pick([
      ['folder', random.pick(FOLDERS), { name: text, parent_id: place }],
      ['block', 'block1', { content: text, folder_id: place }],
      ['prompt', 'skill1', { static_text: text, folder_id: place }],
      ['skillFile', random.pick(['file1', 'file2']), this.#file(text)],
    ] as const)
    const deletion =
      kind === 'block' || kind === 'prompt' ? { deleted_at: isDeleted ? ts : null } : {}
    const payload = JSON.stringify({
      kind,
      op: isDeleted ? 'delete' : 'upsert',
      id,
      row: { ...this.#rows.get(kind), ...values, ...deletion },
    })
    return { deviceId: `${number}`.repeat(32), memberId: this.#member('dan'), ts, payload }
  }

  #file(content: string) {
    const path = this.#random.pick(PATHS)
    return { prompt_id: 'skill1', path, content, bytes: content.length }
  }

  #arrive(line: Line) {
    const result = takeLine(this.#library, line, 'ana')
    this.#lines.push(line)
    this.#lastSeen = Math.max(this.#lastSeen, Date.parse(line.ts))
    this.#log.push(`${result}: ${line.ts} ${line.payload}`)
  }

  #workHere(text: string) {
    const random = this.#random
    const library = this.#library
    const folder = random.pick(FOLDERS)
    const folderId = random.pick([null, ...FOLDERS])
    const files = PATHS.filter(() => random.chance(0.7)).map((path) => ({ path, text }))
    const work = random.pick([
      () => updateBlock('block1', { content: text }, library),
      () => updateBlock('block1', { folderId }, library),
      () => updateBlock('block1', { rating: random.pick([null, 1, 5]) }, library),
      () => updateBlock('block1', { favorite: random.chance(0.5) }, library),
      () => setBlockArchived('block1', true, library),
      () => deleteBlock('block1', library),
      () => restoreDeletedItem('block', 'block1'),
      () => updateFolder(folder, { name: text }, library),
      () => updateFolder(folder, { parentId: folderId }, library),
      () => deleteFolder(folder, { recursive: random.chance(0.5) }, library).catch(passRefusal),
      () => updatePrompt('skill1', { staticText: text }, library),
      () => updatePrompt('skill1', { files }, library),
      () => deletePrompt('skill1', library),
    ])
    this.#log.push(`here: ${work} ${folder} ${folderId} ${text}`)
    try {
      work()
    } catch (error) {
      passRefusal(error)
    }
  }

  #write() {
    const nextTime = () => new Date(++this.#lastSeen).toISOString()
    const lines = writeLines(this.#library, 'ana', nextTime)
    this.#lines.push(...lines)
    this.#log.push(...lines.map(({ ts, payload }) => `written: ${ts} ${payload}`))
  }

  #member(inTeam: string): string {
    return this.#library === 'local' ? 'ana' : inTeam
  }

  #tellOther(ids: ReadonlySet<string>) {
    const order = this.#lines.map((line) => ({ line, at: this.#random.next() }))
    for (const { line } of order.sort((a, b) => a.at - b.at)) {
      let { payload } = line
      // Also those of folders that never come: between two changes of one moment, values decide.
      for (const id of ids.union(new Set(FOLDERS))) {
        payload = payload.replaceAll(`"${id}"`, `"${OTHER}${id}"`)
      }
      takeLine(this.#library, { ...line, payload }, this.#member('eva'))
    }
  }
}

/**
 * What there is of these items, where it lies and what stands in it. In her own library, Ana's
 * computers also share her marks and the versions.
 */
function present(ids: ReadonlySet<string>, prefix = ''): Map<string, unknown[]> {
  const marks = "iif(workspace_id = 'local', favorite || coalesce(rating, ''), '')"
  const ofLive = (kind: string) =>
    `${kind}_id IN (SELECT id FROM ${kind}s WHERE deleted_at IS NULL)`
  const rows = getDb()
    .prepare(`
      SELECT id, name, parent_id AS place, NULL AS text FROM folders UNION ALL
      SELECT id, name || ${marks}, folder_id, content FROM blocks
        WHERE deleted_at IS NULL UNION ALL
      SELECT id, name || ${marks}, folder_id, static_text FROM prompts
        WHERE deleted_at IS NULL UNION ALL
      SELECT id, path, prompt_id, content FROM prompt_files WHERE ${ofLive('prompt')} UNION ALL
      SELECT id, name, block_id, content FROM block_versions WHERE ${ofLive('block')} UNION ALL
      SELECT id, name, prompt_id, static_text FROM prompt_versions WHERE ${ofLive('prompt')}`)
    .all()
  const items = new Map(rows.map(({ id, ...values }) => [id, Object.values(values)]))
  return new Map(
    [...ids].flatMap((id) => {
      const values = items.get(prefix + id)
      if (!values) return []
      return [
        [id, values.map((value) => value && String(readText(String(value))).replace(prefix, ''))],
      ]
    }),
  )
}
