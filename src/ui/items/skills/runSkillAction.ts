/** How a stored Skill leaves the library: as its SKILL.md on the clipboard, or as a zip file. */
import type { ResolvedPrompt } from '../../../shared/schemas/prompts.ts'
import type { RuntimeVariable } from '../../../shared/text/variables.ts'
import type { RuntimeFormResult } from '../runtime/RuntimeValuesForm.tsx'

export type SkillActionMode = 'copy' | 'download'
type SkillActionOutcome = 'blocked' | 'cancelled' | 'failed' | 'done'
export type FilledValues = Pick<RuntimeFormResult, 'values' | 'entries'>

const COULD_NOT_READ = "This Skill couldn't be read. Try again in a moment."

export const SKILL_ACTION_WORDS = {
  copy: {
    submit: 'Copy SKILL.md',
    refused: "This Skill can't be copied yet",
    notes: 'Copy with these notes?',
    confirm: 'Copy anyway',
    failed: "Couldn't copy this Skill",
    failure: "The text couldn't be put on the clipboard. Try again.",
  },
  download: {
    submit: 'Download Skill',
    refused: "This Skill can't be downloaded yet",
    notes: 'Download with these notes?',
    confirm: 'Download anyway',
    failed: "Couldn't download this Skill",
    failure: "The file couldn't be saved. Try again.",
  },
}

export interface SkillActionSteps {
  /** Null when it can't be had. */
  resolve: (id: string, values?: FilledValues['values']) => Promise<ResolvedPrompt | null>
  /** Null when the person cancels. */
  askValues: (
    mode: SkillActionMode,
    runtime: readonly RuntimeVariable[],
  ) => Promise<FilledValues | null>
  showProblems: (title: string, messages: readonly string[]) => Promise<unknown>
  confirmNotes: (
    title: string,
    confirmLabel: string,
    messages: readonly string[],
  ) => Promise<boolean>
  writeText: (text: string) => Promise<void>
  download: (id: string, folderName: string, values?: FilledValues['values']) => Promise<void>
  remember: (entries: FilledValues['entries']) => Promise<unknown>
}

export async function runSkillAction(
  mode: SkillActionMode,
  id: string,
  steps: SkillActionSteps,
): Promise<SkillActionOutcome> {
  const words = SKILL_ACTION_WORDS[mode]
  const refuse = async (messages: readonly string[]) => {
    await steps.showProblems(words.refused, messages)
    return 'blocked' as const
  }

  let resolved = await steps.resolve(id)
  let filled: FilledValues | null = null
  if (resolved?.skill && resolved.runtime.length > 0) {
    filled = await steps.askValues(mode, resolved.runtime)
    if (!filled) return 'cancelled'
    // Whether a Skill is in order may hang on what was filled in.
    resolved = await steps.resolve(id, filled.values)
  }
  if (!resolved?.skill) return refuse([COULD_NOT_READ])

  const { text, skill, missing } = resolved
  if (skill.problems.length > 0) return refuse(skill.problems.map(({ message }) => message))
  const notes = [
    ...skill.warnings.map(({ message }) => message),
    ...missing.map((name) => `{{${name}}} has no value, so it was kept as written.`),
  ]
  if (notes.length > 0 && !(await steps.confirmNotes(words.notes, words.confirm, notes))) {
    return 'cancelled'
  }

  try {
    if (mode === 'copy') await steps.writeText(text)
    else await steps.download(id, skill.folderName, filled?.values)
  } catch {
    await steps.showProblems(words.failed, [words.failure])
    return 'failed'
  }
  if (filled && filled.entries.length > 0) steps.remember(filled.entries).catch(() => {})
  return 'done'
}
