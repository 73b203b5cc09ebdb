/**
 * Chooses the groups of tools that a local model gets for a message: a small model does
 * best with few. The person's last two messages decide, by their words.
 */
import { CHAT_TOOL_CATEGORY_IDS, type ChatToolCategoryId } from '../categoryIds.ts'
import { isEnglish } from './english.ts'

/** What a request is most likely for, where none of its words can tell. */
const BASIC: readonly ChatToolCategoryId[] = ['guides', 'find', 'blocks', 'buildPrompts']

const LOOK_UP = 'look\\s?up'

const KEYWORDS: Record<Exclude<ChatToolCategoryId, 'guides'>, RegExp> = {
  find: wholeWords('find', 'search', LOOK_UP, 'show me', 'read', 'open', 'which', 'where'),
  blocks: wholeWords('blocks?'),
  buildPrompts: wholeWords('prompts?', 'build', 'compose', 'composition'),
  organize: wholeWords(
    'folders?',
    'move',
    'moving',
    'organi[sz]e',
    'rename',
    'file (?:it|this|them|these)',
  ),
  tags: wholeWords('tags?', 'tagged', 'tagging', 'untag', 'labels?'),
  archive: wholeWords('archived?', 'archiving', 'unarchive', 'restore', 'bring back'),
  delete: wholeWords('delete', 'deleting', 'remove', 'trash', 'get rid of'),
  advancedPrompts: wholeWords(
    'copy',
    'copies',
    'copying',
    'duplicate',
    'resolve',
    'fill in',
    'composition',
    'markdown',
    'documents?',
    'skills?',
  ),
  browse: wholeWords('list', 'all my', 'every', 'everything', 'history', 'versions?', 'settings'),
  variables: new RegExp(`${wholeWords('variables?', 'placeholders?').source}|\\{\\{`, 'i'),
  notes: wholeWords('notes?', 'comments?', 'expected outputs?', 'test results?'),
  libraries: wholeWords('library', 'libraries', 'team'),
}

/** What a question about the application itself speaks of. */
const APP_WORDS = wholeWords(
  'brindlewick',
  'the app',
  'backups?',
  'back (?:up|it up|them up|everything up)',
  'sync(?:s|ed|ing)?',
  '(?:second|other|another|new) (?:pc|computer|laptop|device)',
  'themes?',
  '(?:dark|light) mode',
  'settings?',
  'preferences',
  'shortcuts?',
  'hotkeys?',
  'keyboard',
  'app lock',
  'lock(?:ed|s)?',
  'unlock',
  'passwords?',
  'recovery kit',
  'mcp',
  'claude (?:desktop|code)',
  'cursor',
  'connected apps?',
  'ai (?:agents?|apps?)',
  'extension',
  'local model',
  'ai providers?',
  'api keys?',
  'library',
  'libraries',
  'paused',
  'team',
  'invite',
  'dynamic',
  'static',
  'variables?',
  'folders?',
  'tags?',
  'favou?rites?',
  'ratings?',
  'archived?',
  'recently deleted',
  'import\\w*',
  'export\\w*',
  'bundles?',
  'packs?',
  'canvas',
  '(?:build|home) screen',
  'dashboard',
  'widgets?',
  'graph',
  'notifications?',
  'update',
  'install\\w*',
  'guides?',
  'help',
  'chat',
  'skills?',
  'web tabs?',
  'markdown',
  'documents?',
  'expected outputs?',
  'comments?',
  'version history',
  'versions?',
  'ai assist',
  'evaluate',
  'privacy check',
  'ai instructions',
  'explorer',
  'sidebar',
  'embedded',
  'encrypt\\w*',
)

const QUESTION = wholeWords(
  'how (?:do|can|should|would|to)',
  'where (?:do|can|is|are|does)',
  "where'?s",
  'what (?:is|are|does|do|happens)',
  "what'?s",
  'why (?:is|are|does|do|did|am)',
  "why (?:can|won|isn|doesn|aren|don)'?t",
  'can i',
  'is there',
  'is it possible',
)
const HOW_TO = wholeWords(
  'how (?:do|can|should|would) (?:i|we)',
  'how to',
  'where (?:do|can) (?:i|we)',
  "where'?s the",
  'where is the',
)
const ITEM_WORDS = wholeWords('prompts?', 'blocks?')
const ACTION_WORDS = wholeWords(
  'create',
  'make',
  'add',
  'save',
  'build',
  'new',
  'change',
  'edit',
  'update',
  'rename',
  'copy',
  'duplicate',
  'move',
  'put',
  'file',
  'tag',
  'untag',
  'label',
  'archive',
  'unarchive',
  'restore',
  'delete',
  'remove',
  'trash',
  'find',
  'search',
  LOOK_UP,
  'show',
  'open',
  'list',
  'organi[sz]e',
  'clean up',
  'tidy',
  'yes',
  'do it',
  'go ahead',
)
const MY_LIBRARY = wholeWords(
  '(?:my|our) (?:own )?(?:prompts|blocks|library|libraries|folders|tags|variables|notes|skills|documents)',
)
const ASKS_ABOUT_TOOLS = wholeWords(
  '(?:your|mcp|brindlewick) tools',
  'tools(?: that)?(?: do)? you (?:have|can use)',
  'what can you do',
  'your (?:capabilities|abilities)',
)

/** Whether a text asks how the application works, so that its guides should answer. */
function asksAboutBrindlewick(text: string): boolean {
  return (
    (QUESTION.test(text) && APP_WORDS.test(text)) || (HOW_TO.test(text) && ITEM_WORDS.test(text))
  )
}

/** The texts are the person's last messages, the one to answer last. */
export function routeToolCategories(
  texts: readonly string[],
  on: ReadonlySet<ChatToolCategoryId>,
  forced: ReadonlySet<ChatToolCategoryId> = new Set(),
): Set<ChatToolCategoryId> {
  const newest = texts.at(-1) ?? ''
  // A question that follows one about the application is about it, too.
  const isAboutGuides =
    asksAboutBrindlewick(newest) || (QUESTION.test(newest) && texts.some(asksAboutBrindlewick))
  // "How do I create a block?" wants to know it, not to have one.
  const asking = texts.filter(
    (text) => ACTION_WORDS.test(text) && !(HOW_TO.test(text) && asksAboutBrindlewick(text)),
  )

  const routed = new Set<ChatToolCategoryId>()
  const route = (id: ChatToolCategoryId) => {
    if (on.has(id)) routed.add(id)
  }
  if (ASKS_ABOUT_TOOLS.test(newest)) for (const id of on) route(id)
  for (const id of CHAT_TOOL_CATEGORY_IDS) {
    if (id !== 'guides' && asking.some((text) => KEYWORDS[id].test(text))) route(id)
  }
  const speaksOfOwnLibrary = texts.some((text) => MY_LIBRARY.test(text) && !HOW_TO.test(text))
  if (speaksOfOwnLibrary || routed.size > 0) route('find')
  if (isAboutGuides) route('guides')
  if (!texts.every(isEnglish)) for (const id of BASIC) route(id)
  for (const id of forced) routed.add(id)
  return routed
}

/** Matches any of these patterns where nothing but whole words does. */
function wholeWords(...patterns: string[]): RegExp {
  return new RegExp(`\\b(?:${patterns.join('|')})\\b`, 'i')
}
