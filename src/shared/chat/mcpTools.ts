/** The headers by which an outside agent's server names the agent and its list of tools. */
export const MCP_CLIENT_HEADER = 'X-Brindlewick-Mcp-Client'
export const MCP_TOOLS_HEADER = 'X-Brindlewick-Mcp-Tools'

/** Every tool that an outside agent with full access gets: those of the library, then its own two. */
const MCP_TOOL_NAMES = [
  'get_config',
  'list_libraries',
  'list_blocks',
  'get_block',
  'create_block',
  'update_block',
  'copy_block',
  'delete_block',
  'archive_block',
  'restore_block',
  'list_prompts',
  'get_prompt',
  'get_markdown',
  'create_prompt',
  'update_prompt',
  'create_prompt_from_code',
  'update_prompt_from_code',
  'copy_prompt',
  'delete_prompt',
  'archive_prompt',
  'restore_prompt',
  'resolve_prompt',
  'get_prompt_set',
  'create_prompt_set',
  'update_prompt_set',
  'save_skill',
  'update_skill',
  'get_skill',
  'list_folders',
  'create_folder',
  'rename_folder',
  'delete_folder',
  'move_block_to_folder',
  'move_prompt_to_folder',
  'move_items_to_folder',
  'move_to_library',
  'list_variables',
  'create_variable',
  'update_variable',
  'delete_variable',
  'list_versions',
  'list_notes',
  'create_note',
  'update_note',
  'delete_note',
  'list_expected_outputs',
  'create_expected_output',
  'delete_expected_output',
  'search',
  'get_settings',
  'add_tags',
  'remove_tags',
  'search_guides',
  'get_skill_zip',
] as const

let fingerprint: string | null = null

/** Tells whether an agent's server offers the same tools as this application. */
export function mcpToolsFingerprint(): string {
  fingerprint ??= fnv1a([...MCP_TOOL_NAMES].sort().join(','))
  return fingerprint
}

/** A 32-bit FNV-1a hash as 8 hexadecimal digits. */
export function fnv1a(text: string): string {
  let hash = 0x811c9dc5
  for (let index = 0; index < text.length; index += 1) {
    hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193) >>> 0
  }
  return hash.toString(16).padStart(8, '0')
}
