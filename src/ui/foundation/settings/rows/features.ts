import {
  FEATURE_IDS,
  FEATURE_PARENTS,
  FEATURES,
  type FeatureId,
} from '../../../../shared/settings/features.ts'
import type { SettingDef } from './settingDef.ts'

const FEATURE_SYNONYMS: Record<FeatureId, readonly string[]> = {
  home: ['home', 'dashboard', 'start page', 'widgets'],
  favoritesRatings: ['favorite', 'favourite', 'heart', 'stars', 'rating'],
  tags: ['tag', 'label'],
  variables: ['variable', 'placeholder', 'fill in'],
  comments: ['comment', 'notes'],
  versionHistory: ['history', 'versions', 'undo', 'restore earlier'],
  expectedOutput: ['output', 'results', 'attachments'],
  markdownEditor: ['markdown', 'md', 'document', 'documents'],
  aiAssist: ['ai', 'rewrite', 'improve'],
  chat: ['chat', 'conversation', 'run prompt', 'results', 'local model'],
  webTabs: [
    'web',
    'browser',
    'tabs',
    'website',
    'claude',
    'chatgpt',
    'gemini',
    'copilot',
    'subscription',
  ],
}

const FEATURE_HELP: Partial<Record<FeatureId, string>> = {
  markdownEditor:
    'Markdown is a simple way to mark headings, lists and bold text with characters such as # and *. Most AI tools read and write it, so it suits longer instructions and reference notes.',
}

/** The setting that switches a feature on and off. */
export function featureSetting(id: FeatureId) {
  return `feature-${id}` as const
}

const SWITCHES = FEATURE_IDS.map((id) => ({
  id: featureSetting(id),
  ...FEATURES[id],
  ...(FEATURE_HELP[id] && { help: FEATURE_HELP[id] }),
  synonyms: FEATURE_SYNONYMS[id],
  ...(FEATURE_PARENTS[id] && { requiresFeature: FEATURE_PARENTS[id] }),
}))

const OPTIONS = [
  {
    id: 'home-grid',
    label: 'Home grid size',
    description:
      'Columns and rows on the home screen. More rows scroll the page. A smaller grid moves widgets into free spaces.',
    synonyms: ['home layout', 'columns', 'rows', 'grid', 'widgets', 'no room'],
    requiresFeature: 'home',
  },
  {
    id: 'home-exclude-packs',
    label: 'Leave pack items out of Home',
    description:
      "Home's counts, rankings and charts include only what you made, not blocks, prompts and variables added from packs. A pack item stays out even after you edit it. Search, Favorites and Recent still show everything.",
    synonyms: [
      'pack',
      'packs',
      'stats',
      'statistics',
      'home',
      'exclude',
      'hide',
      'sample',
      'starter',
    ],
    requiresFeature: 'home',
  },
  {
    id: 'comments-expanded',
    label: 'Expand comments by default',
    description:
      'Open the comments panel without a click, on Blocks, Prompts, Build and when you edit a document.',
    synonyms: ['comments open', 'notes panel'],
    requiresFeature: 'comments',
  },
] as const satisfies readonly SettingDef[]

export const FEATURE_ROWS = [
  {
    id: 'feature-preset',
    label: 'Simple or everything',
    description: 'Start from every feature off, or every feature on, then adjust below.',
    synonyms: ['preset', 'simple mode', 'all features', 'custom'],
  },
  ...SWITCHES,
  ...OPTIONS,
] as const satisfies readonly SettingDef[]
