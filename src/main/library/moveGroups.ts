import type { DatabaseSync } from 'node:sqlite'
import { IN_JSON_IDS } from '../storage/conditions.ts'
import { parseBlockRefs, parsePromptIds } from '../storage/storedLists.ts'

/**
 * The prompts that can only go to another library together: a set with its steps, a Skill with the
 * documents that it links to, and prompts that share a block.
 */
export function moveGroups(db: DatabaseSync, promptIds: readonly string[]): string[][] {
  const prompts = db
    .prepare(`
      SELECT id, CASE save_mode WHEN 'dynamic' THEN block_ids END AS blocks, prompt_ids AS steps
      FROM prompts WHERE id ${IN_JSON_IDS}`)
    .all(JSON.stringify(promptIds)) as { id: string; blocks: string | null; steps: string | null }[]
  const linked = db.prepare(`
    SELECT linked_prompt_id AS id FROM prompt_files
    WHERE prompt_id = ? AND linked_prompt_id IS NOT NULL`)

  /** From each item towards the one that stands for its group. */
  const next = new Map<string, string>()
  const groupOf = (id: string): string => {
    let end = id
    for (let at = next.get(id); at !== undefined; at = next.get(at)) end = at
    if (end !== id) next.set(id, end)
    return end
  }
  for (const { id, blocks, steps } of prompts) {
    const named = [
      ...(parseBlockRefs(blocks) ?? []).map(({ blockId }) => blockId),
      ...(parsePromptIds(steps) ?? []),
      ...linked.all(id).map((document) => String(document.id)),
    ]
    for (const other of named) {
      const [from, to] = [groupOf(other), groupOf(id)]
      if (from !== to) next.set(from, to)
    }
  }
  return [...Map.groupBy(promptIds, groupOf).values()]
}
