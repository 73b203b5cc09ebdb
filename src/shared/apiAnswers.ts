/**
 * What each route of the API answers. The back end's routes and the interface's calls are both
 * checked against this list, so neither side can change alone. A route that answers something
 * else when its query holds a certain name stands here once more, with that name.
 */

import type { AiAssistReply } from './ai/assistEvents.ts'
import type { HardwareReport, LocalModelInfo } from './ai/localModel.ts'
import type { AiActivitySummary, AiRun } from './ai/runs.ts'
import type { AiStatus } from './ai/status.ts'
import type {
  BackupContentsInfo,
  BackupFileInfo,
  BackupStatus,
  RestoredLibrary,
} from './backups.ts'
import type { ChatReply, ChatSummary, OpenedChat } from './chat/chats.ts'
import type {
  Block,
  BlockVersion,
  ExpectedOutput,
  FirstItems,
  Folder,
  IdentityStatus,
  Library,
  ListDelta,
  ListedBlock,
  ListedPrompt,
  ListNews,
  Note,
  Profile,
  Prompt,
  PromptVersion,
  SavedBlock,
  Variable,
  VersionCounts,
  VersionCountsDelta,
} from './items.ts'
import type { AiTestResult, EvaluationItem } from './schemas/ai.ts'
import type { ImportSummary } from './schemas/bundles.ts'
import type { AddedMcpClient, McpClientsOverview } from './schemas/connectedApps.ts'
import type { PurgeResult, RecentlyDeletedItem } from './schemas/deletedItems.ts'
import type { ItemsChangeResult, MovePlan } from './schemas/itemChanges.ts'
import type { PendingKit, RecoveryKit } from './schemas/kits.ts'
import type { LibrariesOverview } from './schemas/libraries.ts'
import type { MovedBlock, PromptMoveResult } from './schemas/moves.ts'
import type { NotificationItem } from './schemas/notifications.ts'
import type { AddedPack, ListedPack } from './schemas/packs.ts'
import type { PromptRestoreResult, PromptSetStepInfo, ResolvedPrompt } from './schemas/prompts.ts'
import type { SearchResults } from './schemas/search.ts'
import type {
  AuthorDirectory,
  DoubtfulPc,
  JoinAnswer,
  LibraryMember,
  MemberListSide,
  Raters,
  RequestView,
  RestoreAnswer,
  SyncStatus,
} from './schemas/sharing.ts'
import type {
  SkillFileSummary,
  SkillFileWithText,
  SkillSaveResult,
  StoredSkill,
} from './schemas/skills.ts'
import type { LibraryVariable, ListedVariable } from './schemas/variables.ts'
import type { AppConfig, AppSettings } from './settings/defaults.ts'
import type { UnresolvedNews, UnresolvedVariables } from './text/variableUsage.ts'
import type { WebHistoryPage } from './web/webTabs.ts'

/** Only AI apps get it, since they don't see the window's warnings. */
interface ToldToAi {
  /** What neither a text nor the person will fill. */
  unresolvedVariables?: string[]
}

export interface ApiAnswers {
  'GET /health': Health

  'GET /blocks': ListedBlock[]
  'GET /blocks?since': ListDelta<ListedBlock>
  'GET /blocks?news': ListNews<ListedBlock>
  'GET /blocks?first': FirstItems<ListedBlock>
  'POST /blocks': SavedBlock & ToldToAi
  'GET /blocks/:id': ListedBlock
  'PATCH /blocks/:id': SavedBlock & ToldToAi
  'DELETE /blocks/:id': undefined
  'POST /blocks/:id/copy': Block
  'POST /blocks/:id/archive': Block
  'POST /blocks/:id/restore': Block
  'POST /blocks/:id/move': MovedBlock & ToldToAi
  'GET /blocks/:id/versions': BlockVersion[]
  'GET /blocks/:id/namesakes': { id: string; name: string }[]
  'GET /blocks/:id/evaluation': EvaluationItem
  'GET /blocks/:id/notes': Note[]
  'POST /blocks/:id/notes': Note
  'GET /blocks/:id/expected-outputs': ExpectedOutput[]
  'POST /blocks/:id/expected-outputs': ExpectedOutput

  'GET /prompts': ListedPrompt[]
  'GET /prompts?since': ListDelta<ListedPrompt>
  'GET /prompts?news': ListNews<ListedPrompt>
  'GET /prompts?first': FirstItems<ListedPrompt>
  'POST /prompts': Prompt & ToldToAi
  'POST /prompts/from-code': Prompt & ToldToAi
  'GET /prompts/:id': ListedPrompt
  'PATCH /prompts/:id': Prompt & ToldToAi
  'PATCH /prompts/:id/from-code': Prompt & ToldToAi
  'DELETE /prompts/:id': undefined
  'POST /prompts/:id/copy': Prompt
  'POST /prompts/:id/archive': Prompt
  'POST /prompts/:id/restore': Prompt
  'POST /prompts/:id/move': PromptMoveResult & { prompt: ToldToAi }
  'GET /prompts/:id/versions': PromptVersion[]
  'POST /prompts/:id/versions/:versionId/restore': PromptRestoreResult
  'GET /prompts/:id/namesakes': { id: string; name: string }[]
  'GET /prompts/:id/evaluation': EvaluationItem
  'GET /prompts/:id/notes': Note[]
  'POST /prompts/:id/notes': Note
  'GET /prompts/:id/expected-outputs': ExpectedOutput[]
  'POST /prompts/:id/expected-outputs': ExpectedOutput
  'GET /prompts/:id/resolve': ResolvedPrompt
  'POST /prompts/:id/resolve': ResolvedPrompt
  'GET /prompts/:id/steps': PromptSetStepInfo[]
  'GET /prompts/:id/files': SkillFileSummary[]
  'GET /prompts/:id/files?withText': SkillFileWithText[]
  'GET /prompts/:id/files/:fileId': SkillFileWithText

  'POST /skills': SkillSaveResult & ToldToAi
  'GET /skills/:id': StoredSkill
  'PUT /skills/:id': SkillSaveResult & ToldToAi
  'GET /skills/:id/zip': Blob
  'POST /skills/:id/zip': Blob

  'POST /items/change': ItemsChangeResult
  'POST /items/move-plan': MovePlan

  'GET /version-counts': VersionCounts
  'GET /version-counts?since': VersionCountsDelta
  'GET /version-counts?news': VersionCountsDelta

  'GET /expected-outputs/:id': ExpectedOutput
  'DELETE /expected-outputs/:id': undefined
  'GET /expected-outputs/:id/attachment': Blob
  'GET /notes/:id': Note
  'PATCH /notes/:id': Note
  'DELETE /notes/:id': undefined

  'GET /folders': Folder[]
  'GET /folders?since': ListDelta<Folder>
  'GET /folders?news': ListNews<Folder>
  'POST /folders': Folder
  'PATCH /folders/:id': Folder
  'DELETE /folders/:id': undefined

  'GET /variables': ListedVariable[]
  'GET /variables?since': ListDelta<ListedVariable>
  'GET /variables?news': ListNews<LibraryVariable>
  'POST /variables': Variable
  'GET /variables/:id': ListedVariable
  'PATCH /variables/:id': Variable
  'DELETE /variables/:id': undefined
  'GET /unresolved-variables': UnresolvedVariables
  'GET /unresolved-variables?news': UnresolvedNews
  'GET /variables/runtime/history': { values: string[] }
  'POST /variables/runtime/history': undefined
  'DELETE /variables/runtime/history': undefined

  'GET /search': SearchResults

  'GET /settings': AppSettings
  'PATCH /settings': AppSettings
  'GET /config': AppConfig
  'PATCH /config': AppConfig
  'POST /app-lock/enable': AppSettings
  'POST /app-lock/verify': { valid: boolean }
  'POST /app-lock/change': AppSettings
  'POST /app-lock/disable': AppSettings
  'POST /app-lock/kit': { kit: RecoveryKit | null }
  'POST /app-lock/reset-with-kit': AppSettings

  'GET /ai/status': AiStatus
  'PUT /ai/keys/:provider': AiStatus
  'DELETE /ai/keys/:provider': AiStatus
  'POST /ai/test/:provider': AiTestResult
  'GET /ai/local/manifest': LocalModelInfo
  'GET /ai/local/hardware': HardwareReport
  'POST /ai/local/licence/accept': LocalModelInfo
  'POST /ai/local/download': AiStatus
  'POST /ai/local/download/cancel': AiStatus
  'DELETE /ai/local/model': AiStatus
  'POST /ai/assist': AiAssistReply
  'POST /ai/runs/:id/outcome': AiRun
  'GET /ai/activity': AiActivitySummary
  'DELETE /ai/runs': { deleted: number }

  'GET /typed-texts': unknown[]
  'PUT /typed-texts': undefined

  'GET /chat-draft': { text: string }
  'PUT /chat-draft': undefined
  'GET /chats': ChatSummary[]
  'POST /chats': ChatSummary
  'DELETE /chats': { deleted: number }
  'GET /chats/:id': OpenedChat
  'PATCH /chats/:id': ChatSummary
  'DELETE /chats/:id': undefined
  'POST /chats/:id/messages': ChatReply
  'POST /chats/:id/messages/:messageId/retry': ChatReply
  'POST /chats/:id/approvals/:approvalId': undefined
  'GET /web-history': WebHistoryPage
  'DELETE /web-history': { deleted: number }
  'DELETE /web-history/:id': undefined
  'GET /guides/search': { text: string }

  'GET /api-token': Token
  'POST /api-token/regenerate': Token
  'GET /extension-token': Token
  'POST /extension-token/regenerate': Token
  'GET /mcp/clients': McpClientsOverview
  'POST /mcp/clients/:client/add': AddedMcpClient

  'GET /workspace/export': Blob
  'POST /workspace/import': ImportSummary
  'GET /backup': BackupStatus
  'PATCH /backup': BackupStatus
  'POST /backup/now': { fileName: string | null; status: BackupStatus }
  'GET /backup/files': BackupFileInfo[]
  'POST /backup/contents': BackupContentsInfo
  'POST /backup/restore': RestoredLibrary
  'GET /packs': ListedPack[]
  'POST /packs/:pack/add': AddedPack
  'POST /packs/add-file': AddedPack

  'GET /libraries': Library[]
  'POST /libraries': Library
  'GET /libraries/:id': Library & { aiAppChanges: { day: string; count: number }[] }
  'PATCH /libraries/:id': Library
  'DELETE /libraries/:id': undefined
  /** One's own prompts that use its blocks: they keep the texts when it leaves this computer. */
  'GET /libraries/:id/own-prompts': { id: string; name: string }[]
  'GET /libraries/:id/unshared': { id: string; name: string }[]
  'GET /libraries-overview': LibrariesOverview
  'GET /recently-deleted': RecentlyDeletedItem[]
  'POST /recently-deleted/:entityType/:id/restore': Block | Prompt
  'POST /recently-deleted/purge': PurgeResult
  'GET /profile': Profile
  'PATCH /profile': Profile
  'GET /identity': IdentityStatus
  'POST /identity/kit-confirmed': IdentityStatus
  'POST /identity/kit-check': IdentityStatus
  'GET /identity/pending-kit': PendingKit
  'POST /identity/kit': RecoveryKit
  'POST /identity/rejoin': JoinAnswer[]
  'GET /authors': AuthorDirectory
  'GET /raters/:entityType/:id': Raters

  'POST /sync/now': undefined
  'GET /libraries/:id/sync': SyncStatus
  'POST /libraries/:id/sync': SyncStatus
  'POST /libraries/:id/resync': SyncStatus
  'GET /libraries/:id/lists': MemberListSide[]
  'POST /libraries/:id/lists/:list/choose': SyncStatus
  'POST /libraries/:id/copy-unshared': ImportSummary
  'POST /libraries/:id/issues/:code/:key/dismiss': SyncStatus
  'GET /libraries/:id/invite': { invite: string }
  'POST /libraries/:id/connect': SyncStatus
  'POST /libraries/:id/folder': SyncStatus
  'POST /libraries/:id/new-folder': SyncStatus
  'POST /libraries/join': JoinAnswer
  'POST /libraries/restore': RestoreAnswer
  'POST /libraries/:id/delete-for-everyone': undefined
  'POST /libraries/:id/stop-syncing': undefined
  'GET /libraries/:id/members': LibraryMember[]
  'PATCH /libraries/:id/members/:memberId': LibraryMember[]
  'POST /libraries/:id/members/:memberId/remove': SyncStatus
  'POST /libraries/:id/members/:memberId/transfer': LibraryMember[]
  'GET /libraries/:id/requests/:deviceId': RequestView
  'POST /libraries/:id/requests/:deviceId/approve': SyncStatus
  'POST /libraries/:id/requests/:deviceId/decline': SyncStatus
  'POST /libraries/:id/requests/:deviceId/vouch': SyncStatus
  'GET /libraries/:id/devices/:deviceId/vouched': {
    deviceIds: string[]
    doubtful: DoubtfulPc[]
  }
  'POST /libraries/:id/devices/revoke': LibraryMember[]
  'POST /libraries/:id/devices/:deviceId/skip-gap': SyncStatus
  'POST /libraries/:id/devices/:deviceId/take-left-out': SyncStatus
  'POST /libraries/:id/approving-pc': LibraryMember[]
  'POST /libraries/:id/approving-pc/kit': SyncStatus

  'GET /notifications': { items: NotificationItem[] }
  'POST /notices/whats-new/seen': undefined
  'POST /notices/:notice/dismiss': undefined
}

export type ApiRoute = keyof ApiAnswers

type Health = {
  status: 'ok'
  version: string
  localModelRuntime: { name: string; licence: string; licenceUrl: string; tag: string }
  schemaVersion: number
  /** Differs at each start. */
  instanceId: string
}

type Token = { token: string }
