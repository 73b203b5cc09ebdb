import {
  type AiInstructionSet,
  defaultAiInstructionSet,
} from '../ai/instructions/instructionSet.ts'
import {
  type AiSettings,
  defaultAiModels,
  defaultExtraAiModels,
  FIRST_DEFAULT_PROVIDER,
} from '../ai/providers.ts'
import type { ChatLocalTools } from '../chat/offering/categories.ts'
import type { QuickLaunchLayouts } from '../home/quickLaunch.ts'
import { GRID_COLS, GRID_ROWS, type HomeWidget } from '../home/widgets.ts'
import type { PackItems } from '../packs.ts'
import { DEFAULT_BLOCK_FORMAT } from '../text/blocks.ts'
import { defaultWebBookmarks, WEB_HISTORY_DEFAULT_DAYS, type WebBookmark } from '../web/webTabs.ts'
import { FEATURE_PRESETS, type FeatureSwitches } from './features.ts'
import type { CustomShortcuts } from './shortcuts.ts'

export const THEMES = ['light', 'dark', 'system'] as const
/** What outside apps may do through the local API. */
export const EXTERNAL_ACCESS_LEVELS = ['off', 'read-only', 'full'] as const
/** Minutes without use after which the local model frees its memory; null: never. */
export const LOCAL_MODEL_IDLE_CHOICES = [5, 10, 30, 60, null] as const
const LOCAL_MODEL_IDLE_DEFAULT = 10

/** The acceptance of a downloaded model's licence. */
export type LocalModelLicence = {
  licence: string
  modelName: string
  modelVersion: number
  acceptedAt: string
}

/** The person's settings. Outside apps may read them, so nothing secret belongs here. */
export type AppSettings = {
  theme: (typeof THEMES)[number]
  spellcheckEnabled: boolean
  commentsDefaultExpanded: boolean
  hiddenColumns: string[]
  customShortcuts: CustomShortcuts
  appLockEnabled: boolean
  /** Minutes without use after which the application locks itself; null: never. */
  autoLockMinutes: number | null
  externalAccess: (typeof EXTERNAL_ACCESS_LEVELS)[number]
  /** Keep the last answers for variables that ask for their value each time. */
  rememberRuntimeValues: boolean
  autoInstallUpdates: boolean
  homeWidgets: HomeWidget[]
  homeGridColumns: number
  homeGridRows: number
  recentDays: number
  homeExcludePacks: boolean
  quickLaunchLayouts: QuickLaunchLayouts
  /** What a block shows when it is added to a prompt, and a step when it is added to a set. */
  defaultIncludeName: boolean
  defaultIncludeType: boolean
  defaultIncludeStep: boolean
  defaultIncludeStepName: boolean
  blockHeaderMarker: string
  blankLinesBetweenBlocks: number
  features: FeatureSwitches
  /** The first-run question of how much to show has been answered. */
  featureSetupComplete: boolean
  packsOfferDismissed: boolean
  packItems: PackItems
  localModelLicence: LocalModelLicence | null
  localModelChoice: string | null
  localModelIdleMinutes: (typeof LOCAL_MODEL_IDLE_CHOICES)[number]
  webBookmarks: WebBookmark[]
  /** 0: no history is kept. */
  webHistoryDays: number
  chatLocalTools: ChatLocalTools
  ai: AiSettings
  aiInstructions: AiInstructionSet
}

/** The person's own block types and prompt categories, behind the built-in ones. */
export type AppConfig = { blockTypes: string[]; promptTypes: string[] }

/** Also what the interface shows until it has read the settings; with every feature on, none blinks. */
export const DEFAULT_SETTINGS: Readonly<AppSettings> = {
  theme: 'system',
  spellcheckEnabled: true,
  commentsDefaultExpanded: false,
  hiddenColumns: [],
  customShortcuts: {},
  appLockEnabled: false,
  autoLockMinutes: null,
  externalAccess: 'full',
  rememberRuntimeValues: true,
  autoInstallUpdates: true,
  homeWidgets: [],
  homeGridColumns: GRID_COLS,
  homeGridRows: GRID_ROWS,
  recentDays: 30,
  homeExcludePacks: false,
  quickLaunchLayouts: {},
  defaultIncludeName: false,
  defaultIncludeType: false,
  defaultIncludeStep: false,
  defaultIncludeStepName: false,
  blockHeaderMarker: DEFAULT_BLOCK_FORMAT.blockHeaderMarker,
  blankLinesBetweenBlocks: DEFAULT_BLOCK_FORMAT.blankLinesBetweenBlocks,
  features: FEATURE_PRESETS.everything,
  featureSetupComplete: false,
  packsOfferDismissed: false,
  packItems: {},
  localModelLicence: null,
  localModelChoice: null,
  localModelIdleMinutes: LOCAL_MODEL_IDLE_DEFAULT,
  webBookmarks: defaultWebBookmarks(),
  webHistoryDays: WEB_HISTORY_DEFAULT_DAYS,
  chatLocalTools: {},
  ai: {
    defaultProvider: FIRST_DEFAULT_PROVIDER,
    models: defaultAiModels(),
    extraModels: defaultExtraAiModels(),
    noticeAcknowledged: { chosen: [], insteadOfLocal: [] },
  },
  aiInstructions: defaultAiInstructionSet(),
}
