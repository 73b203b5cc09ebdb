/**
 * Cloud models get the tools of everyday work in full. The others are loaded by name when a
 * chat needs them, so that they don't fill every request.
 */
import { type AiProviderId, LOCAL_AI_PROVIDER } from '../../ai/providers.ts'
import { GUIDE_TOOL } from '../words/toolInfo.ts'
import { CHAT_TOOL_CATEGORIES, categoryOfTool } from './categories.ts'

/**
 * "routed" is for the local model. "deferred" tools go along but are read by the provider
 * only once they are loaded; with "loader" they are sent only from then on.
 */
type ToolLoading = 'routed' | 'all' | 'loader' | 'deferred'

const CHAT_CORE_TOOLS: ReadonlySet<string> = new Set([
  GUIDE_TOOL.name,
  'search',
  'get_block',
  'get_prompt',
  'list_folders',
  'create_block',
  'update_block',
  'archive_block',
  'create_prompt',
  'update_prompt',
  'create_prompt_from_code',
  'archive_prompt',
  'create_folder',
  'rename_folder',
  'move_block_to_folder',
  'move_prompt_to_folder',
  'move_items_to_folder',
  'add_tags',
  'remove_tags',
])

export const LOAD_TOOLS = 'load_tools'

/** For names that don't say what the tool does. */
const HINTS: Readonly<Record<string, string>> = {
  get_config: 'block types and prompt categories',
  resolve_prompt: "a prompt's finished text, variables filled in",
  list_versions: 'version history',
}

export function splitCoreTools(names: readonly string[]): { core: string[]; more: string[] } {
  return {
    core: names.filter((name) => CHAT_CORE_TOOLS.has(name)),
    more: names.filter((name) => !CHAT_CORE_TOOLS.has(name)),
  }
}

export function chatToolLoading(
  provider: AiProviderId,
  model: string,
  more: readonly string[],
): ToolLoading {
  if (provider === LOCAL_AI_PROVIDER) return 'routed'
  if (more.length === 0) return 'all'
  return provider === 'anthropic' && anthropicDefersTools(model) ? 'deferred' : 'loader'
}

/** Claude models defer tools from version 4.5 on. */
export function anthropicDefersTools(model: string): boolean {
  const version =
    /^claude-(?:opus|sonnet|haiku|fable|mythos)-(\d+)(?:-(\d{1,2}))?(?:-\d{8})?(?!\d)/.exec(
      model.trim().toLowerCase(),
    )
  if (!version) return false
  const [major, minor] = [Number(version[1]), Number(version[2] ?? 0)]
  return major > 4 || (major === 4 && minor >= 5)
}

export function loadToolsDescription(names: readonly string[]): string {
  const groups = CHAT_TOOL_CATEGORIES.flatMap(({ id, label }) => {
    const members = names.filter((name) => categoryOfTool(name) === id)
    const worded = members.map((name) => (HINTS[name] ? `${name} (${HINTS[name]})` : name))
    return worded.length > 0 ? [`${label}: ${worded.join(', ')}.`] : []
  })
  return [
    "Load more Brindlewick library tools by name, when the person asks for something the tools you have can't do. You can use them from your next step on.",
    ...groups,
  ].join(' ')
}

/** What the loader answers. A name that is always sent is none to load. */
export function loadTools(
  wanted: readonly string[],
  loadable: readonly string[],
): { found: string[]; text: string } {
  const names = [...new Set(wanted)]
  const found = names.filter((name) => loadable.includes(name))
  const unknown = names.filter((name) => !loadable.includes(name))
  const loaded =
    found.length > 0
      ? `Loaded ${found.join(', ')}. Use them from your next step.`
      : 'Nothing was loaded.'
  if (unknown.length === 0) return { found, text: loaded }
  const note = ` Not a tool you can load: ${unknown.join(', ')}. You can load: ${loadable.join(', ')}.`
  return { found, text: loaded + note }
}
