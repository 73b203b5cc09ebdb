import { attachedTools } from './attached.ts'
import { blockTools } from './blocks.ts'
import { overviewTools, searchTools, tagTools } from './finding.ts'
import { organizingTools } from './organizing.ts'
import { promptSetTools } from './promptSets.ts'
import { listPrompts, promptTools } from './prompts.ts'
import { skillTools } from './skills.ts'
import type { LibraryTool } from './tool.ts'
import { variableTools } from './variables.ts'

/** Every tool of the library, for our own chat and for outside AI apps. */
export const LIBRARY_TOOLS: readonly LibraryTool[] = [
  ...overviewTools,
  ...blockTools,
  listPrompts,
  ...promptTools,
  ...promptSetTools,
  ...skillTools,
  ...organizingTools,
  ...variableTools,
  ...attachedTools,
  ...searchTools,
  ...tagTools,
]

type AccessLevel = 'off' | 'read-only' | 'full'

export function libraryToolsFor(access: AccessLevel): LibraryTool[] {
  if (access === 'off') return []
  return LIBRARY_TOOLS.filter((tool) => access === 'full' || !changesLibrary(tool))
}

/** Chat asks the person before it runs such a tool. */
export function changesLibrary({ access }: Pick<LibraryTool, 'access'>): boolean {
  return access !== 'read'
}
