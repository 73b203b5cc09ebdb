/** The SKILL.md of a Skill that is being written. */
import type { SkillFields } from '../../../shared/items.ts'
import type { SkillBuild, SkillBuildInput, SkillFill } from '../../../shared/skills/skillBuild.ts'
import { buildSkillMd, skillBlockNotes } from '../../../shared/skills/writeSkill.ts'
import { missingBlock } from '../../../shared/text/blocks.ts'
import { FilledTextTooLongError } from '../../../shared/text/variables.ts'

/** What stands at one place of the canvas. */
export type SkillCanvasEntry =
  | {
      kind: 'block'
      name: string
      content: string
      /** Puts its name above it as a heading. */
      includeName: boolean
      /** The block's name, if it is archived. */
      archivedName?: string
    }
  /** As `CanvasBlocks` names it. */
  | { kind: 'missing'; id: string; name: string | null }

interface CanvasSkill {
  /** As typed. */
  itemName: string
  fields: SkillFields
  description: string
  entries: readonly SkillCanvasEntry[]
  fill?: SkillFill
  maxDescription: number | null
}

export function buildCanvasSkill({ entries, ...input }: CanvasSkill): SkillBuild {
  return buildFilledSkill({ ...input, form: 'dynamic', ...skillBuildBlocks(entries) })
}

/** With variables that hold each other too often, the Skill is shown with their names. */
export function buildFilledSkill({ fill, ...input }: SkillBuildInput): SkillBuild {
  try {
    return buildSkillMd({ ...input, ...(fill && { fill }) })
  } catch (error) {
    if (!(error instanceof FilledTextTooLongError)) throw error
    const build = buildSkillMd(input)
    const problem = { code: 'text-too-long', message: error.message }
    return { ...build, problems: [...build.problems, problem] }
  }
}

export function skillBuildBlocks(entries: readonly SkillCanvasEntry[]) {
  const missing = new Map<string, string | null>()
  for (const entry of entries) if (entry.kind === 'missing') missing.set(entry.id, entry.name)
  const names = [...missing.values()]
  return {
    blocks: entries.map((entry) => (entry.kind === 'block' ? entry : missingBlock(entry.name))),
    notes: skillBlockNotes({
      archivedNames: entries.flatMap((entry) =>
        entry.kind === 'block' ? (entry.archivedName ?? []) : [],
      ),
      removed: names.flatMap((name) => (name === null ? [] : { name: name || null })),
      unavailable: names.filter((name) => name === null),
    }),
  }
}
