/**
 * What this computer remembers about the items of its libraries, beyond their own rows. All of it lies in
 * `sync_item_clock`, whose columns have their names from the first kinds: when a thing was last changed. What they
 * hold for the others stands here, and so does when each ends. Where nothing is said of that, it is as long
 * remembered as the library's folder.
 */

type Kind = {
  /** The kind's word in the table, where that is another one. Other versions of the program go by it. */
  word?: string
  /** What the key names, in this order. */
  key: readonly string[]
  /** What each column holds. The others are empty. */
  columns: { ts?: string; device_id?: string; row_hash?: string; seed?: string }
  /**
   * Whether it stays when the library's folder is forgotten, or another one is chosen. "with its item": if the
   * item that its key begins with is in the library.
   */
  outlivesFolder: 'with its item' | 'unless moved away' | 'no'
}

/** When and where a thing was last changed, what the others were told of it, and its rank (`clocks.ts`). */
const CHANGE = { ts: 'ts', device_id: 'deviceId', row_hash: 'rowHash', seed: 'seed' } as const
const OF_ITEM = { key: ['id'], columns: CHANGE, outlivesFolder: 'with its item' } as const
/** Each member has their own. */
const OF_MARK = {
  key: ['id', 'memberId'],
  columns: CHANGE,
  outlivesFolder: 'with its item',
} as const

/** When somebody moved an item to another library, its id if it is restored here, and whether that was followed. */
const MOVE = {
  key: ['id', 'kind'],
  columns: { ts: 'movedAt', device_id: 'movedBy', row_hash: 'nextId', seed: 'isFollowed' },
  outlivesFolder: 'with its item',
} as const

export const REMEMBERED = {
  block: OF_ITEM,
  prompt: OF_ITEM,
  folder: OF_ITEM,
  variable: OF_ITEM,
  note: OF_ITEM,
  expectedOutput: OF_ITEM,
  skillFile: OF_ITEM,
  rating: OF_MARK,
  favorite: OF_MARK,
  /** Whoever joins others, or joins them again, takes their settings. */
  preference: { ...OF_ITEM, outlivesFolder: 'no' },

  /**
   * A part of an item was changed at another time than the rest (`partTimes.ts`). Ends when a line says that all of
   * the item is as new as the line.
   */
  part: {
    key: ['id', 'part'],
    columns: { ts: 'ts', device_id: 'deviceId', row_hash: 'from', seed: 'state' },
    outlivesFolder: 'with its item',
  },
  /** The same of an entry of a setting. */
  entry: {
    key: ['setting', 'entry'],
    columns: { ts: 'ts', device_id: 'deviceId', row_hash: 'from', seed: 'state' },
    outlivesFolder: 'no',
  },
  /** The item's last change came from an older version, without this column. Ends when a change brings it again. */
  column: {
    key: ['id', 'column'],
    columns: { ts: 'ts', device_id: 'deviceId', seed: 'seed' },
    outlivesFolder: 'with its item',
  },
  /**
   * What a prompt was built of before it was changed here, and before that (`schema/earlierLists.ts`). Ends when it
   * is made anew, or moved.
   */
  cards: { key: ['id'], columns: { row_hash: 'earlierLists' }, outlivesFolder: 'no' },
  /** The same of an item's tags. */
  tags: { key: ['id'], columns: { row_hash: 'earlierLists' }, outlivesFolder: 'no' },
  /** A version by somebody else goes on from one of this computer, although it is only seconds later. */
  read: {
    key: ['id', 'deviceId', 'version'],
    columns: { ts: 'ts', device_id: 'deviceId', seed: 'version' },
    outlivesFolder: 'no',
  },
  /** It doesn't, although it is much later. */
  unread: {
    key: ['id', 'deviceId', 'version'],
    columns: { ts: 'ts', device_id: 'deviceId', seed: 'version' },
    outlivesFolder: 'no',
  },
  /** Who wrote a comment or a file that is on its way back, and the hash of what they wrote. */
  author: {
    key: ['id'],
    columns: { device_id: 'deviceId', row_hash: 'rowHash' },
    outlivesFolder: 'no',
  },

  /** It came from another library then, with its history. What it was before that is nothing for the others here. */
  came: { key: ['id', 'kind'], columns: { ts: 'cameAt' }, outlivesFolder: 'with its item' },
  /** The item is in another library, and goes on there. Ends when somebody has it here again. */
  movedAway: { word: 'left', ...MOVE },
  /** It was moved away, but somebody has edited it here later: so it is still here, until the two are split. */
  stillHere: { word: 'overruled', ...MOVE },
  /**
   * This computer made that edit, and has to split the two: what was moved away, and what was written here.
   * `unheard` has the ids of what the mover hadn't heard of. Ends when that is done.
   */
  toSplit: {
    word: 'moved',
    key: ['id', 'kind'],
    columns: { ts: 'movedAt', device_id: 'movedBy', row_hash: 'unheard' },
    outlivesFolder: 'with its item',
  },
  /** Somebody else has moved the item too: the one that is here needs another id. Ends when it has that. */
  needsOtherId: {
    word: 'twin',
    key: ['id', 'kind'],
    columns: { ts: 'movedAt', device_id: 'movedBy' },
    outlivesFolder: 'with its item',
  },
  /** A copy that stayed here in the place of an item that was moved away, and whether that was followed. */
  insteadOf: {
    word: 'instead',
    key: ['id', 'kind'],
    columns: { row_hash: 'itemId', seed: 'isFollowed' },
    outlivesFolder: 'with its item',
  },

  /** A prompt was deleted then, and is here again. */
  undeleted: {
    word: 'undone',
    key: ['promptId'],
    columns: { ts: 'deletedAt' },
    outlivesFolder: 'no',
  },
  /** Since when a deleted item could be restored here. Each start notes it anew. */
  restorable: {
    word: 'deleted',
    key: ['id', 'kind'],
    columns: { ts: 'since' },
    outlivesFolder: 'with its item',
  },
  /** The person has deleted the item forever: by their hashes, the texts that it had. */
  forever: {
    key: ['id', 'kind'],
    columns: { ts: 'ts', row_hash: 'textsSeen' },
    outlivesFolder: 'with its item',
  },
  /**
   * A block is gone for good, and prompts may still name it. One that was moved elsewhere isn't gone, and a block
   * of which nothing is known counts as such.
   */
  gone: { key: ['blockId'], columns: {}, outlivesFolder: 'unless moved away' },
  /**
   * A comment, an output or a file that doesn't count: it lies with its item, which went for the same reason, and can
   * only be restored with that. Ends when somebody else brings the item back.
   */
  uncounted: {
    key: ['id', 'kind'],
    columns: { row_hash: 'ownerId' },
    outlivesFolder: 'with its item',
  },
} as const satisfies Record<string, Kind>

export type RememberedKind = keyof typeof REMEMBERED

/** What has a last change. Versions and acknowledgements travel too, but nobody changes them: none is noted. */
export type ChangedKind =
  | { [K in RememberedKind]: NamesOf<K> extends typeof CHANGE ? K : never }[RememberedKind]
  | ('version' | 'ack')

type Columns = { ts: string; device_id: string; row_hash: string | null; seed: number }
type NamesOf<K extends RememberedKind> = (typeof REMEMBERED)[K]['columns']
type NameIn<Names, Column extends string> = Column extends keyof Names
  ? Names[Column] & string
  : never

/** A row of that kind, by what its columns hold. */
export type Remembered<K extends RememberedKind> = {
  [Column in keyof Columns as NameIn<NamesOf<K>, Column>]: Columns[Column]
}

type Texts<Names extends readonly string[]> = { readonly [Name in keyof Names]: string }
export type Key<K extends RememberedKind> = Texts<(typeof REMEMBERED)[K]['key']>

export function wordOf(kind: RememberedKind): string {
  return (REMEMBERED[kind] as Kind).word ?? kind
}
