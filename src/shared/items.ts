/**
 * The records of a library as the back end hands them out: by function call, as
 * JSON over the API and in the list feeds. Times are ISO 8601 texts in UTC.
 * A field marked `?` is left out when it has no value; it is never null then.
 */

export const PERSONAL_LIBRARY_ID = 'local'

export type EntityType = 'block' | 'prompt'

/**
 * Whatever holds a text that people write says so when the stored text is damaged. Its text is
 * then empty or left out, and never saved over: a version may still have it.
 */
type MaybeUnreadable = { unreadable?: true }

export type Block = MaybeUnreadable & {
  id: string
  libraryId: string
  type: string
  name: string
  content: string
  tags: string[]
  folderId: string | null
  archivedAt: string | null
  rating: number | null
  favorite: boolean
  /** The prompt that an embedded block belongs to; null for a library block. */
  scopedToPromptId: string | null
  createdAt: string
  updatedAt: string
}

/** Who owns an embedded block is no part of the answer to a change. */
export type SavedBlock = Omit<Block, 'scopedToPromptId'>

export type PromptKind = 'prompt' | 'skill' | 'document' | 'set'
export type SaveMode = 'static' | 'dynamic'
export type PromptFormat = 'standard' | 'markdown' | 'set'

export type Prompt = MaybeUnreadable & {
  id: string
  libraryId: string
  name: string
  description: string
  promptType: string
  category: string
  kind: PromptKind
  tags: string[]
  saveMode: SaveMode
  format: PromptFormat
  staticText?: string
  blockRefs?: BlockRef[]
  promptIds?: string[]
  promptSteps?: PromptSetStep[]
  skill?: SkillFields
  skillFileCount?: number
  folderId: string | null
  archivedAt: string | null
  maxCharCount: number | null
  rating: number | null
  favorite: boolean
  createdAt: string
  updatedAt: string
}

/** One block of a dynamic prompt, and what its header line shows. */
export type BlockRef = { blockId: string; includeName: boolean; includeType: boolean }

/** Its heading shows number and name unless a choice is false. */
export type PromptSetStep = { promptId: string; includeStep?: boolean; includeName?: boolean }

/** The front matter of a Skill, apart from its description. */
export type SkillFields = {
  name: string
  license?: string
  compatibility?: string
  metadata?: Record<string, string>
  allowedTools?: string
  extra?: Record<string, unknown>
}

export type SkillFileKind = 'text' | 'link'

/** One entry of the file list that a prompt version keeps. */
export type SkillFileSnapshot = {
  id: string
  path: string
  kind: SkillFileKind
  versionId?: string
  linkedPromptId?: string
}

/** An accepted AI rewrite, as the version that it produced remembers it. */
export type AiMarker = { runId: string | null; provider: string; model: string }

export type BlockVersion = MaybeUnreadable & {
  id: string
  blockId: string
  name: string
  type: string
  content: string
  tags: string[]
  aiAssist: AiMarker | null
  authorId: string | null
  viaAiApp: boolean
  createdAt: string
}

export type EmbeddedBlockSnapshot = {
  id: string
  name: string
  type: string
  content: string
  tags: string[]
}

export type PromptVersion = MaybeUnreadable & {
  id: string
  promptId: string
  name: string
  promptType: string
  category: string
  saveMode: SaveMode
  staticText?: string
  blockRefs?: BlockRef[]
  promptIds?: string[]
  promptSteps?: PromptSetStep[]
  tags: string[]
  skill?: { description: string; fields: SkillFields }
  files?: SkillFileSnapshot[]
  embeddedBlocks: EmbeddedBlockSnapshot[] | null
  aiAssist: AiMarker | null
  authorId: string | null
  viaAiApp: boolean
  createdAt: string
}

export type Folder = {
  id: string
  libraryId: string
  name: string
  parentId: string | null
  createdAt: string
  updatedAt: string
}

export type Variable = MaybeUnreadable & {
  id: string
  name: string
  value: string
  description: string
  runtime: boolean
  hasDefault: boolean
  hasChoices: boolean
  choices: string[]
  choiceLabels: string[]
  choicesOnly: boolean
  createdAt: string
  updatedAt: string
}

/** A comment on a block or a prompt. */
export type Note = MaybeUnreadable & {
  id: string
  entityType: EntityType
  entityId: string
  author: string | null
  content: string
  createdAt: string
  updatedAt: string
  libraryId?: string
  updatedBy?: string | null
}

export type ExpectedOutput = MaybeUnreadable & {
  id: string
  entityType: EntityType
  entityId: string
  content: string
  aiTool: string
  aiModel: string
  attachment: { filename: string; mimeType: string; size: number } | null
  createdAt: string
}

export type TeamRating = { average: number; count: number }

/** What a block or prompt carries beside its record whenever it is listed or read. */
export type LibraryFields = {
  teamRating: TeamRating | null
  updatedBy: string | null
  updatedViaAiApp: boolean
  createdBy: string | null
  createdViaAiApp: boolean
}

export type UsedByPrompt = { id: string; name: string; libraryId: string }

export type ListedBlock = Block & LibraryFields & { usedBy?: UsedByPrompt[] }
export type ListedPrompt = Prompt &
  LibraryFields & {
    blockRating: TeamRating | null
    /** The documents that a Skill carries as files. */
    documentIds?: string[]
  }

export type AiAppAccess = 'full' | 'read-only' | 'off'
export type LibraryRole = 'owner' | 'editor' | 'reader'

export type LibrarySettings = {
  aiAppAccess: AiAppAccess
  attachmentMaxBytes: number
  /** Null: no limit. */
  aiAppChangesPerHour: number | null
}

export type Library = {
  id: string
  name: string
  kind: 'personal' | 'team'
  /** The shared folder; null while the library is kept on this computer only. */
  location: string | null
  role: LibraryRole
  createdBy: string | null
  connected: boolean
  settings: LibrarySettings
  createdAt: string
  updatedAt: string
}

/** This computer and its person, as the other people of a library see them. */
export type Profile = {
  deviceId: string
  displayName: string
  /** No display name was chosen: it is the account's name. */
  isDefault: boolean
  deviceName: string
  deviceNameIsDefault: boolean
}

/** What first needed a person's keys on this computer. */
export type IdentityNeed = 'team-library' | 'personal-sync' | 'backups' | 'app-lock'

export type IdentityStatus = {
  exists: boolean
  createdAt: string | null
  firstNeed: IdentityNeed | null
  /** There are keys, but the person hasn't confirmed that the recovery kit is saved. */
  needsKitConfirmation: boolean
}

export type VersionCounts = { blocks: Record<string, number>; prompts: Record<string, number> }

/**
 * The answer of a list read with a cursor: the whole list, nothing changed
 * (no `ids`), or the changed items with every id of the list in its order.
 */
export type ListDelta<Item> = { cursor: string; full: boolean; items: Item[]; ids?: string[] }

/**
 * The shorter answer that the window asks for: the whole list, or its changed items in the order
 * of the list, each with the id of the item that it stands right after (null: it is the first),
 * and the ids of those that aren't in the list, or not any more.
 */
export type ListNews<Item> =
  | { cursor: string; full: true; items: Item[] }
  | { cursor: string; full: false; items: Item[]; after: (string | null)[]; gone: string[] }

const FIRST_PROMPTS_BY = ['name', 'favorite', 'rating', 'createdAt', 'updatedAt'] as const

/** By what a list can be sorted before all of it has been read. */
export const FIRST_ITEMS_BY = {
  block: [...FIRST_PROMPTS_BY, 'type'],
  prompt: FIRST_PROMPTS_BY,
} as const

/** How the window sorts a list of which it shows the beginning before it has all. */
export type FirstItemsOrder = {
  by: (typeof FIRST_ITEMS_BY)[EntityType][number]
  descending: boolean
  count: number
}
export type FirstItems<Item> = {
  items: Item[]
  /** How many the whole list has. */
  total: number
}

export type VersionCountsDelta = {
  cursor: string
  full: boolean
  counts?: VersionCounts
  changed?: VersionCounts
  removed?: { blocks: string[]; prompts: string[] }
}
