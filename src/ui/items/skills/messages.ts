/** What the check of a Skill has to say, sorted by the fields of its front matter. */
import type { SkillMessage } from '../../../shared/skills/skillBuild.ts'
import { duplicateMetadataKeys, type FrontMatterState } from './frontMatter.ts'

const CARD_FIELDS = [
  'name',
  'description',
  'license',
  'compatibility',
  'allowedTools',
  'metadata',
] as const
type CardField = (typeof CARD_FIELDS)[number]

/** Those that stand behind "More fields". */
const MORE_FIELDS = ['license', 'compatibility', 'allowedTools', 'metadata'] as const

/** Problems keep a Skill from being copied, never from being saved. */
export interface SkillCardMessage {
  kind: 'problem' | 'warning'
  code: string
  message: string
  /** A name that would do. */
  suggestion?: string
}

export interface GroupedSkillMessages {
  byField: Readonly<Record<CardField, readonly SkillCardMessage[]>>
  /** Those that aren't about a field of the card. */
  general: readonly SkillCardMessage[]
}

export function groupSkillMessages(
  problems: readonly SkillMessage[],
  warnings: readonly SkillMessage[],
): GroupedSkillMessages {
  const messages = [
    ...problems.map((message) => ({ kind: 'problem' as const, ...message })),
    ...warnings.map(({ suggestion, ...message }) => ({ kind: 'warning' as const, ...message })),
  ]
  const of = (field: CardField) => messages.filter((message) => message.field === field)
  return {
    byField: {
      name: of('name'),
      description: of('description'),
      license: of('license'),
      compatibility: of('compatibility'),
      allowedTools: of('allowedTools'),
      metadata: of('metadata'),
    },
    general: messages.filter(({ field }) => !CARD_FIELDS.some((it) => it === field)),
  }
}

/** The general messages for a host that may list the variables without a value elsewhere. */
export function counterMessages(
  general: readonly SkillCardMessage[],
  variablesListedElsewhere: boolean,
): readonly SkillCardMessage[] {
  if (!variablesListedElsewhere) return general
  return general.filter(({ code }) => code !== 'variable-unresolved')
}

/** A name that would do, if one of the messages has one. */
export function nameSuggestion(messages: readonly SkillCardMessage[]): string | undefined {
  return messages.find(({ suggestion }) => suggestion)?.suggestion
}

/** Whether there is something to see behind "More fields", and something to mend. */
export function moreFieldsUse(state: FrontMatterState, { byField }: GroupedSkillMessages) {
  const messages = MORE_FIELDS.flatMap((field) => byField[field])
  const { license, compatibility, allowedTools, metadata, extra } = state
  return {
    hasValue:
      [license, compatibility, allowedTools].some((text) => text !== '') ||
      metadata.length > 0 ||
      extra !== null ||
      messages.length > 0,
    hasProblem:
      messages.some(({ kind }) => kind === 'problem') || duplicateMetadataKeys(metadata).length > 0,
  }
}
