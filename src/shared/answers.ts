/** What the local API answers beside the records of items.ts. */

import type { EvaluatedKind } from './ai/targets.ts'
import type {
  Block,
  EntityType,
  Library,
  LibraryFields,
  ListedPrompt,
  Prompt,
  PromptFormat,
  PromptSetStep,
  SkillFileKind,
  UsedByPrompt,
  Variable,
} from './items.ts'
import type { SkillMessage } from './skills/writeSkill.ts'
import type { CharLimitStatus } from './text/blocks.ts'
import type { PromptKindLabelId } from './text/categories.ts'
import type { PromptSetStepStatus } from './text/promptSets.ts'
import type { ResolvedText, RuntimeTemplate } from './text/variables.ts'
import type { VariableUsage } from './text/variableUsage.ts'

export type ListedVariable = Variable & { libraryId: string; usedBy: VariableUsage[] }

/** One supporting file of a Skill: a text, or a link to a document. */
export type SkillFileSummary = {
  id: string
  path: string
  kind: SkillFileKind
  bytes: number
  linkedPromptId: string | null
  linkedName: string | null
  missing?: true
  archived?: true
  updatedAt: string
}
export type SkillFileWithText = SkillFileSummary & { text: string }

export type PromptSetStepInfo = Required<PromptSetStep> & {
  /** Its position, from 1. */
  step: number
  name: string | null
  description?: string
  kind?: PromptKindLabelId
  status?: PromptSetStepStatus
}

export type ResolvedSkill = {
  folderName: string
  problems: SkillMessage[]
  warnings: SkillMessage[]
  characters: number
  lines: number
  files: { path: string; kind: SkillFileKind; bytes: number; linked: boolean }[]
}

/** A prompt as it is copied, with all that the person should know or fill in first. */
export type ResolvedPrompt = ResolvedText & {
  /** Ids of archived blocks, one for each reference. */
  archived?: string[]
  removed?: { id: string; name: string | null }[]
  unavailable?: { id: string; libraryId: string }[]
  /** A dynamic prompt again, with marks between its blocks. */
  preview?: { text: string; template?: RuntimeTemplate }
  steps?: PromptSetStepInfo[]
  skill?: ResolvedSkill
  maxCharCount: number | null
  format: PromptFormat
  charLimit?: CharLimitStatus
}

/** A saved item as an evaluation reads it. */
export type EvaluationItem = {
  kind: EvaluatedKind
  name: string
  blockType: string
  text: string
  blocks: { type: string; name: string; text: string }[]
}

export type SkillSaveResult = {
  id: string
  name: string
  skillName: string
  fixes: string[]
  warnings: string[]
  files: number
}

export type PromptRestoreResult = {
  prompt: Prompt
  skippedEmbeddedBlocks: { id: string; name: string }[]
  skippedFiles: { id: string; path: string }[]
}

type Found<Kind extends string, Place extends string> = { entityType: Kind; matchedIn: Place[] }
type Unresolved = { unresolvedVariables?: string[] }

export type SearchResult =
  | (Block &
      Unresolved & { usedBy: UsedByPrompt[] } & Found<
        'block',
        'name' | 'content' | 'tags' | 'note' | 'expected_output'
      >)
  | (Prompt &
      Unresolved &
      Found<
        'prompt',
        'name' | 'description' | 'tags' | 'content' | 'note' | 'expected_output' | 'file'
      >)
  | (Variable & { usedBy: VariableUsage[] } & Found<'variable', 'name' | 'description' | 'value'>)

/** One page of results, and how many there are in all. */
export type SearchResults = { results: SearchResult[]; total: number }

export type PromptMoveResult = { prompt: ListedPrompt; movedBlocks: { id: string; name: string }[] }
export type MovedBlock = Block & LibraryFields

export type RecentlyDeletedItem = {
  entityType: EntityType
  id: string
  libraryId: string
  name: string
  deletedAt: string
  deletedBy: string | null
  /** When it is removed for good. */
  purgeAt: string
}

export type PurgeResult = {
  purged: number
  skipped: { entityType: EntityType; id: string; reason: 'owner-only' | 'still-sharing' }[]
}

export type NotificationAction = { intent: string; label: string; primary?: true }

/** One entry of the bell's feed. */
export type NotificationItem = {
  /** The same for as long as its cause lasts. */
  id: string
  kind: 'action' | 'info'
  source: string
  code: string
  title: string
  message: string
  libraryId: string | null
  libraryName: string | null
  createdAt: string
  /** The slug of the guide that explains it. */
  guide: string | null
  guideAnchor?: string
  guideLabel?: string
  actions: NotificationAction[]
  data: Record<string, unknown>
}

export type SyncIssue = {
  code: string
  key: string
  message: string
  detail: string | null
  since: string
}

export type SyncStatus = {
  libraryId: string
  state: 'synced' | 'syncing' | 'attention' | 'offline'
  /** This computer belongs to an active member. */
  member: boolean
  primary: boolean
  approving: boolean
  approvingPc: string | null
  waitingForApproval: boolean
  approvalCode: string | null
  pc: string | null
  headVersion: number
  issues: SyncIssue[]
}

export type LibraryOverviewEntry = {
  library: Library
  /** Null while the library is kept on this computer only. */
  sync: SyncStatus | null
  /** Grows with every change that arrives from another computer. */
  changes: number
  primaryOwnerName: string | null
}
export type LibrariesOverview = { libraries: LibraryOverviewEntry[] }

export type Author = { name: string; verified: boolean; thisDevice: boolean; pc: string }

/** Who is behind the device ids that items carry. */
export type AuthorDirectory = {
  thisDevice: Author & { deviceId: string }
  /** By library id, then by device id. */
  libraries: Record<string, Record<string, Author>>
  resets: {
    libraryId: string
    memberId: string
    name: string
    at: string
    deviceIds: string[]
  }[]
}

export type Raters = { names: string[]; you: boolean }

export type McpClientId = 'claude-desktop' | 'cursor'
export type McpClientsOverview = {
  clients: Record<McpClientId, { status: 'installed' | 'not-installed' | 'needs-first-launch' }>
  claudeCodeCommand: string
}
/** Null path: the AI app was opened by a link, without a file. */
export type AddedMcpClient = { method: 'opened' | 'shown'; path: string | null }
