import type { Route } from '../route.ts'
import { aiRoutes } from './ai.ts'
import { appLockRoutes } from './appLock.ts'
import { backupRoutes } from './backups.ts'
import { blockRoutes } from './blocks.ts'
import { chatRoutes } from './chats.ts'
import { commentRoutes } from './comments.ts'
import { configRoutes } from './config.ts'
import { connectedAppRoutes } from './connectedApps.ts'
import { folderRoutes } from './folders.ts'
import { guideRoutes } from './guides.ts'
import { healthRoutes } from './health.ts'
import { kitRoutes } from './kits.ts'
import { libraryRoutes } from './libraries.ts'
import { localModelRoutes } from './localModel.ts'
import { overviewRoutes } from './overview.ts'
import { packRoutes } from './packs.ts'
import { promptRoutes } from './prompts.ts'
import { searchRoutes } from './search.ts'
import { settingsRoutes } from './settings.ts'
import { skillRoutes } from './skills.ts'
import { syncRoutes } from './sync.ts'
import { typedTextRoutes } from './typedTexts.ts'
import { variableRoutes } from './variables.ts'
import { webHistoryRoutes } from './webHistory.ts'
import { workspaceRoutes } from './workspace.ts'

/** Every route of the API; paths are matched in this order. */
export const ROUTES: readonly Route[] = [
  ...healthRoutes,
  ...connectedAppRoutes,
  ...configRoutes,
  ...blockRoutes,
  ...promptRoutes,
  ...skillRoutes,
  ...commentRoutes,
  ...folderRoutes,
  ...variableRoutes,
  ...searchRoutes,
  ...settingsRoutes,
  ...appLockRoutes,
  ...kitRoutes,
  ...aiRoutes,
  ...localModelRoutes,
  ...chatRoutes,
  ...typedTextRoutes,
  ...guideRoutes,
  ...webHistoryRoutes,
  ...workspaceRoutes,
  ...packRoutes,
  ...backupRoutes,
  ...libraryRoutes,
  ...overviewRoutes,
  ...syncRoutes,
]
