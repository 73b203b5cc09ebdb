/** The guides, section by section in the order in which they are read. */
export const GUIDE_SECTIONS = [
  { id: 'release', title: 'What’s new', overview: 'whats-new', guides: [] },
  {
    id: 'start',
    title: 'Get started',
    overview: 'get-started',
    guides: ['getting-started', 'installation', 'app-tour', 'features'],
  },
  {
    id: 'build',
    title: 'Blocks, prompts and documents',
    overview: 'blocks-prompts-documents',
    guides: [
      'blocks',
      'build-prompt',
      'static-and-dynamic',
      'embedded-blocks',
      'use-prompts',
      'variables',
      'text-formatting',
      'markdown-documents',
      'skills',
      'prompt-sets',
      'code-view',
      'block-packs',
      'version-history',
      'comments',
      'expected-output',
    ],
  },
  {
    id: 'organize',
    title: 'Find and organize',
    overview: 'find-and-organize',
    guides: [
      'home',
      'search',
      'explorer',
      'folders',
      'tags-favorites-ratings',
      'archive-and-delete',
    ],
  },
  {
    id: 'ai',
    title: 'AI in Brindlewick',
    overview: 'ai-in-brindlewick',
    guides: [
      'ai-setup',
      'local-model',
      'ai-assist',
      'evaluate',
      'chat-basics',
      'chat',
      'web-tabs',
      'ai-instructions',
      'ai-privacy',
    ],
  },
  {
    id: 'connect',
    title: 'Connected apps',
    overview: 'connected-apps',
    guides: [
      'mcp-server',
      'connect-ai-agent',
      'agent-access',
      'agent-tools',
      'chrome-extension',
      'mcp-troubleshooting',
    ],
  },
  {
    id: 'libraries',
    title: 'Libraries, sync and backups',
    overview: 'libraries-sync-backups',
    guides: [
      'libraries',
      'backups',
      'second-pc',
      'team-libraries',
      'approve-device',
      'remove-someone',
      'primary-owner',
      'sync-problems',
      'notifications',
    ],
  },
  {
    id: 'security',
    title: 'Privacy, security and recovery',
    overview: 'privacy-security-recovery',
    guides: [
      'privacy-overview',
      'data-on-this-pc',
      'app-lock',
      'recovery-kit',
      'lost-device',
      'security-overview',
    ],
  },
  {
    id: 'account',
    title: 'Settings and data',
    overview: 'settings-and-data',
    guides: ['export-import', 'settings', 'keyboard-shortcuts', 'types-and-defaults'],
  },
  {
    id: 'help',
    title: 'Troubleshooting and reference',
    overview: 'troubleshooting-and-reference',
    guides: ['troubleshooting', 'glossary', 'get-help'],
  },
] as const

/**
 * Relies on `as const` above: it keeps each slug as a literal type, so that indexing by number
 * gives a union of the exact names. Without it the slugs would widen to string, GuideSlug would
 * accept any text, and the `satisfies` check below would no longer catch a misspelt slug. The
 * empty guide list of the release section adds nothing to the union; its slug comes in through
 * `overview`. A new guide therefore needs only its entry in the list, and its place there also
 * sets the reading order: whats-new, get-started, getting-started, installation and so on.
 */
type Section = (typeof GUIDE_SECTIONS)[number]
/** A link to a guide that doesn't exist doesn't compile. */
export type GuideSlug = Section['overview'] | Section['guides'][number]

/** Describes the current release. */
export const WHATS_NEW_SLUG = 'whats-new' satisfies GuideSlug

/** Every guide, in reading order. */
export const GUIDE_SLUGS: readonly GuideSlug[] = GUIDE_SECTIONS.flatMap((section) => [
  section.overview,
  ...section.guides,
])
