/*
 * Checks changes to the settings and to the lists of block and prompt types. Each key of a patch
 * is optional, and a missing one stays missing, but a value that is sent is checked as a whole.
 * Some values are also rewritten on the way: AI settings are completed from the defaults, retired
 * feature ids are dropped, and names are trimmed. Callers should therefore store the parsed
 * result, not the input.
 */
import { z } from 'zod'
import {
  AI_PROVIDER_IDS,
  type AiSettings,
  defaultAiModels,
  defaultExtraAiModels,
} from '../ai/providers.ts'
import { CHAT_TOOL_CATEGORY_IDS } from '../chat/categoryIds.ts'
import { GRID_COLS_MAX, GRID_COLS_MIN, GRID_ROWS_MAX, GRID_ROWS_MIN } from '../home/widgets.ts'
import { EXTERNAL_ACCESS_LEVELS, LOCAL_MODEL_IDLE_CHOICES, THEMES } from '../settings/defaults.ts'
import { dropRetiredFeatureIds, FEATURE_IDS } from '../settings/features.ts'
import { BLANK_LINES_MAX, BLANK_LINES_MIN, newHeaderMarkerProblem } from '../text/blocks.ts'
import {
  isWebTabUrl,
  MAX_BOOKMARK_ID_LENGTH,
  MAX_BOOKMARK_TITLE_LENGTH,
  MAX_WEB_BOOKMARKS,
  WEB_HISTORY_MAX_DAYS,
  WEB_HISTORY_OFF,
} from '../web/webTabs.ts'
import { AiInstructionSetSchema } from './aiInstructions.ts'
import { HomeWidgetConfigSchema, QuickLaunchLayoutsSchema } from './homeWidgets.ts'
import { recordOf } from './record.ts'

/**
 * Counted after trimming, for the chosen model of a provider and for the extra ones alike.
 */
export const MAX_MODEL_NAME_LENGTH = 200

export const AiProviderIdSchema = z.enum(AI_PROVIDER_IDS)

/**
 * Providers may be left out. For `local`, a missing or empty list passes and `['x']` is refused,
 * with the issue placed at `local` itself.
 */
const ExtraModelsSchema = z
  .partialRecord(
    AiProviderIdSchema,
    z.array(z.string().trim().min(1, 'A model name is required').max(MAX_MODEL_NAME_LENGTH)),
  )
  .refine((lists) => !lists.local?.length, {
    path: ['local'],
    error: 'The local model uses the installed model; it has no list',
  })

/**
 * True and false both become two empty lists, so code behind the parse only meets the object form.
 */
const AcknowledgedProvidersSchema = z.union([
  z.strictObject({
    chosen: z.array(AiProviderIdSchema),
    insteadOfLocal: z.array(AiProviderIdSchema),
  }),
  // An older client has one mark for all providers, which names none of them.
  z.boolean().transform(() => ({ chosen: [], insteadOfLocal: [] })),
])

/** An older client may leave out a provider that it doesn't know. */
const AiSettingsSchema = z
  .strictObject({
    defaultProvider: AiProviderIdSchema,
    models: z.partialRecord(AiProviderIdSchema, z.string().trim().max(MAX_MODEL_NAME_LENGTH)),
    extraModels: ExtraModelsSchema.optional(),
    noticeAcknowledged: AcknowledgedProvidersSchema,
  })
  .transform((ai): AiSettings => {
    // A list that was sent replaces the default list of its provider; the two are not merged. The
    // spread makes a new object, which the loop below can change without touching the input.
    const extraModels = { ...defaultExtraAiModels(), ...ai.extraModels }
    // Runs after the names were trimmed, so "a" and " a " count as one; the first of them keeps
    // its place.
    for (const id of AI_PROVIDER_IDS) extraModels[id] = [...new Set(extraModels[id])]
    // `extraModels` comes last to replace the unfinished lists in `ai`. A model name sent as ''
    // passes the schema and takes the place of the default.
    return { ...ai, models: { ...defaultAiModels(), ...ai.models }, extraModels }
  })

const FeatureIdSchema = z.enum(FEATURE_IDS)
/**
 * The record needs a boolean for every current feature id and refuses unknown ids. Retired ids
 * must go first, or a client that still sends one would have its whole change refused.
 */
const AppFeaturesSchema = z.preprocess(
  dropRetiredFeatureIds,
  z.record(FeatureIdSchema, z.boolean()),
)

/**
 * Only reports a problem and never alters the marker, so " ### " is kept with its spaces.
 */
const blockHeaderMarkerSchema = z.string().superRefine((marker, context) => {
  const problem = newHeaderMarkerProblem(marker)
  if (problem !== null) context.addIssue(problem)
})

/**
 * `id` and `title` are trimmed before their length is checked, so blank ones are refused; `url` is
 * checked exactly as sent.
 */
const WebBookmarkSchema = z.strictObject({
  id: z.string().trim().min(1).max(MAX_BOOKMARK_ID_LENGTH),
  title: z.string().trim().min(1).max(MAX_BOOKMARK_TITLE_LENGTH),
  url: z.string().refine(isWebTabUrl, 'Only web addresses that start with http or https.'),
})

/** The settings that a client may change; the others have routes of their own, the app lock too. */
export const AppSettingsPatchSchema = z
  .strictObject({
    theme: z.enum(THEMES),
    spellcheckEnabled: z.boolean(),
    commentsDefaultExpanded: z.boolean(),
    hiddenColumns: z.array(z.string()),
    customShortcuts: recordOf(z.string()),
    autoLockMinutes: z.int().min(0).nullable(),
    externalAccess: z.enum(EXTERNAL_ACCESS_LEVELS),
    rememberRuntimeValues: z.boolean(),
    autoInstallUpdates: z.boolean(),
    homeWidgets: z.array(HomeWidgetConfigSchema),
    homeGridColumns: z.int().min(GRID_COLS_MIN).max(GRID_COLS_MAX),
    homeGridRows: z.int().min(GRID_ROWS_MIN).max(GRID_ROWS_MAX),
    recentDays: z.int().min(1),
    homeExcludePacks: z.boolean(),
    quickLaunchLayouts: QuickLaunchLayoutsSchema,
    defaultIncludeName: z.boolean(),
    defaultIncludeType: z.boolean(),
    defaultIncludeStep: z.boolean(),
    defaultIncludeStepName: z.boolean(),
    blockHeaderMarker: blockHeaderMarkerSchema,
    blankLinesBetweenBlocks: z.int().min(BLANK_LINES_MIN).max(BLANK_LINES_MAX),
    features: AppFeaturesSchema,
    featureSetupComplete: z.boolean(),
    packsOfferDismissed: z.boolean(),
    webBookmarks: z.array(WebBookmarkSchema).max(MAX_WEB_BOOKMARKS),
    webHistoryDays: z.int().min(WEB_HISTORY_OFF).max(WEB_HISTORY_MAX_DAYS),
    chatLocalTools: z.partialRecord(z.enum(CHAT_TOOL_CATEGORY_IDS), z.boolean()),
    localModelIdleMinutes: z.literal(LOCAL_MODEL_IDLE_CHOICES),
    ai: AiSettingsSchema,
    aiInstructions: AiInstructionSetSchema,
  })
  .partial()
/**
 * The type after parsing: `ai`, for example, is already complete here, and a boolean
 * `noticeAcknowledged` can't occur.
 */
export type AppSettingsPatch = z.infer<typeof AppSettingsPatchSchema>

/**
 * Either list can be sent without the other.
 */
export const AppConfigPatchSchema = z
  .strictObject({ blockTypes: z.array(z.string()), promptTypes: z.array(z.string()) })
  .partial()
export type AppConfigPatch = z.infer<typeof AppConfigPatchSchema>
