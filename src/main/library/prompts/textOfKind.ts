/**
 * A Skill's text is plain Markdown, a prompt's has the backslashes of the block editor. Whatever
 * takes a text from one to the other goes through here: a prompt that becomes a Skill, an older
 * version, and a save by somebody who doesn't know yet what it has become.
 */

import { plainTextToMarkdown } from '../../../shared/markdown/pastedText.ts'
import { writtenText } from '../../../shared/markdown/writtenText.ts'
import type { Begun } from '../../../shared/schemas/began.ts'
import type { PromptPatch } from '../../../shared/schemas/prompts.ts'
import { isSkillType, SKILL_PROMPT_TYPE } from '../../../shared/text/categories.ts'
import { getDb } from '../../storage/database.ts'
import { readNullable } from '../../storage/encryption.ts'
import type { StoredPrompt } from './promptRows.ts'

export function textOfKind(text: string, isSkill: boolean, promptId: string): string {
  return isSkill ? writtenText(text) : (textBefore(promptId, text) ?? plainTextToMarkdown(text))
}

/** What it said as a prompt, where nothing was changed since: only that tells typed signs from formats. */
function textBefore(promptId: string, text: string): string | null {
  const row = getDb()
    .prepare(`
      SELECT static_text AS text FROM prompt_versions
      WHERE prompt_id = ? AND prompt_type <> ? COLLATE NOCASE AND save_mode = 'static' AND static_text IS NOT NULL
      ORDER BY created_at DESC, rowid DESC LIMIT 1`)
    .get(promptId, SKILL_PROMPT_TYPE) as { text: string } | undefined
  const before = row ? readNullable(row.text) : null
  return typeof before === 'string' && writtenText(before) === text ? before : null
}

/** The save as it says the same of what the prompt has become since its writer began. */
export function saveOfPresentKind(
  save: Begun<PromptPatch>,
  { id, format, promptType }: StoredPrompt,
): Begun<PromptPatch> {
  const { began, kind, staticText } = save
  const isSkill = isSkillType(promptType)
  const leavesKind = kind !== undefined && kind === began?.kind
  if (format !== 'standard' || !leavesKind || staticText === undefined) return save
  if ((kind === 'skill') === isSkill) return save
  const read = (text: unknown) => (typeof text === 'string' ? textOfKind(text, isSkill, id) : text)
  return {
    ...save,
    staticText: textOfKind(staticText, isSkill, id),
    began: { ...began, staticText: read(began.staticText) },
  }
}
