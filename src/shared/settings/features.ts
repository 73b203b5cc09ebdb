/**
 * The optional parts of the application, which the person can switch off.
 * Switching one off hides it and deletes nothing.
 */
import { isPlainObject } from '../isPlainObject.ts'

/**
 * The one list of ids: the types below, the full maps and the reading of stored switches all
 * follow from it. Without `as const` the ids would widen to string and FeatureId would accept any
 * text.
 */
export const FEATURE_IDS = [
  'home',
  'favoritesRatings',
  'tags',
  'variables',
  'comments',
  'versionHistory',
  'expectedOutput',
  'markdownEditor',
  'aiAssist',
  'chat',
  'webTabs',
] as const

export type FeatureId = (typeof FEATURE_IDS)[number]
export type FeatureSwitches = Record<FeatureId, boolean>

/** Whether anything can ask a model. */
export const usesModels = ({ aiAssist, chat }: FeatureSwitches) => aiAssist || chat

/** Switches that no longer exist; stored maps may still hold them. */
const RETIRED_FEATURE_IDS: readonly string[] = ['codeEditor']

/** A feature is in force only while its parent is. */
export const FEATURE_PARENTS: Partial<Record<FeatureId, FeatureId>> = { webTabs: 'chat' }

/**
 * The Record type asks for an entry for each id, so an id added to FEATURE_IDS doesn't compile
 * until it has a label and a description here.
 */
export const FEATURES: Record<FeatureId, { label: string; description: string }> = {
  home: {
    label: 'Home dashboard',
    description:
      "A start page with a search across everything you've saved, and widgets you arrange: buttons to create new items, recent items, favorites, stats and more.",
  },
  favoritesRatings: {
    label: 'Favorites & ratings',
    description:
      'Mark blocks, prompts and documents as favorites with a heart, rate them one to five stars, and filter and sort by them.',
  },
  tags: {
    label: 'Tags',
    description:
      'Label blocks, prompts and documents with tags, then filter by them from the sidebar or find them by searching.',
  },
  variables: {
    label: 'Variables',
    description:
      "Reusable values you set up on the Variables screen and write as {{name}} in blocks and prompts. They're filled in when you copy or run something that uses them, and a variable can ask for its value each time.",
  },
  comments: {
    label: 'Comments',
    description:
      'A comments panel on the Blocks and Prompts screens, in Build and when you edit a document, for notes about the selected item.',
  },
  versionHistory: {
    label: 'Version history',
    description:
      'View and restore earlier versions of a block, prompt or document, and see how many versions each one has.',
  },
  expectedOutput: {
    label: 'Expected output',
    description:
      'Keep the results an AI tool gave for a block, prompt or document, with the tool and model that gave them and an optional attached file.',
  },
  markdownEditor: {
    label: 'Markdown documents',
    description:
      'Shows the Document entry in Prompts > New and the Edit button for Markdown documents. Documents you already have stay listed and can be viewed, copied and downloaded. Skills are separate and always available.',
  },
  aiAssist: {
    label: 'AI assist',
    description:
      'AI assist rewrites blocks, static prompts and documents while you edit them, and Evaluate grades them or checks them for private details. Uses the local model on this computer or an AI provider you set up.',
  },
  chat: {
    label: 'Chat',
    description:
      'A Chat screen where you run your prompts and read the results, with your prompts beside the conversation. Uses the local model on this computer or an AI provider you set up.',
  },
  webTabs: {
    label: 'Web tabs',
    description:
      "Open websites such as Claude or ChatGPT in tabs on the Chat screen, signed in with your own accounts, and put a prompt in the site's message box from the panel beside it.",
  },
}

/**
 * These run while the module loads. allFeatures can be called above its place because function
 * declarations are hoisted, but FEATURE_IDS must already have its value, so it has to stay further
 * up.
 */
export const FEATURE_PRESETS: Record<'simple' | 'everything', FeatureSwitches> = {
  simple: { ...allFeatures(false), chat: true },
  everything: allFeatures(true),
}

/**
 * Builds a new object at each call, so readFeatureSwitches can write into its result without
 * touching a preset.
 */
export function allFeatures(on: boolean): FeatureSwitches {
  // Object.fromEntries knows its keys just as strings. The cast holds because the entries are made
  // from FEATURE_IDS itself.
  return Object.fromEntries(FEATURE_IDS.map((id) => [id, on])) as FeatureSwitches
}

/** All eleven switches of a stored map. One that it doesn't set is on, so that a new feature shows. */
export function readFeatureSwitches(stored: unknown): FeatureSwitches {
  // Starting with everything on is what makes a switch that isn't stored come out as on.
  const switches = allFeatures(true)
  if (!isPlainObject(stored)) return switches
  // Goes by the known ids and not by the stored keys, so a retired or unknown key doesn't reach
  // the result.
  for (const id of FEATURE_IDS) {
    const on = stored[id]
    // Other types are passed over, not converted: { tags: false, chat: 'no' } turns tags off and
    // leaves chat on.
    if (typeof on === 'boolean') switches[id] = on
  }
  return switches
}

/**
 * Climbs from a feature to its parent until one has no parent or is off. FEATURE_PARENTS must
 * therefore hold no circle, or the calls would not end.
 */
export function isFeatureOn(features: Partial<FeatureSwitches>, id: FeatureId): boolean {
  const parent = FEATURE_PARENTS[id]
  // A switch missing from this partial map counts as off, the opposite of readFeatureSwitches. So
  // { webTabs: true } alone gives false: webTabs is on, but its parent chat is undefined.
  return features[id] === true && (parent === undefined || isFeatureOn(features, parent))
}

/** A map without the retired ids. Any other value passes as it is, for its own check to refuse. */
export function dropRetiredFeatureIds(features: unknown): unknown {
  if (!isPlainObject(features)) return features
  return Object.fromEntries(
    Object.entries(features).filter(([id]) => !RETIRED_FEATURE_IDS.includes(id)),
  )
}

/**
 * Compares the switches as they are set, not whether they are in force. With everything on but
 * chat off, the answer is 'custom', although webTabs is then out of force too.
 */
export function presetFor(features: FeatureSwitches): 'simple' | 'everything' | 'custom' {
  // Looks at the ids of FEATURE_IDS one by one, so the order of keys or an extra key in the map
  // makes no difference.
  const equals = (preset: FeatureSwitches) => FEATURE_IDS.every((id) => features[id] === preset[id])
  if (equals(FEATURE_PRESETS.simple)) return 'simple'
  return equals(FEATURE_PRESETS.everything) ? 'everything' : 'custom'
}
