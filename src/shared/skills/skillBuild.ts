/** What goes into the building of a SKILL.md, and what comes of it. */

import type { SkillFields } from '../items.ts'

type SkillBlock = { name: string; content: string; includeName: boolean }

/** Gives a text with its variables filled, and the names left without a value. */
export type SkillFill = (text: string) => { text: string; unresolved: string[] }

export type SkillBuildInput = {
  itemName: string
  fields: SkillFields
  description: string
  /** Static: one text of instructions. Dynamic: composed from blocks. */
  form: 'static' | 'dynamic'
  instructions?: string
  blocks?: readonly SkillBlock[]
  notes?: readonly string[]
  fill?: SkillFill
  /** Finished (the default): as an AI app receives it. Stored: as it was saved. */
  mode?: 'finished' | 'stored'
  /** The item's own limit for the description. */
  maxDescription?: number | null
}

export type SkillMessageField =
  | 'name'
  | 'description'
  | 'license'
  | 'compatibility'
  | 'allowedTools'
  | 'metadata'
  | 'instructions'
  | 'files'

export type SkillMessage = {
  code: string
  field?: SkillMessageField
  message: string
  /** A usable Skill name, on a problem with the name. */
  suggestion?: string
}

/** Problems stop a copy or a download; warnings are notes for the person. */
export type SkillBuild = {
  text: string
  folderName: string
  problems: SkillMessage[]
  warnings: SkillMessage[]
  unresolved: string[]
  characters: number
  lines: number
}

export type PreparedSkill = {
  fields: SkillFields
  description: string
  instructions: string
  noInstructions: boolean
  unresolved: string[]
  frontMatter: string
  text: string
}
