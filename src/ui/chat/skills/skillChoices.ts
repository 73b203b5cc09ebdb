/** The skills that a chat can follow, and their short names after a "/" in the message box. */
import {
  type BuiltInChatSkill,
  builtInSkill,
  CHAT_BUILT_IN_SKILLS,
  isChatSkill,
} from '../../../shared/chat/skills.ts'
import { type Folder, type ListedPrompt, PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { promptKindLabel } from '../../../shared/text/categories.ts'
import { cachedPer } from '../../foundation/longLists/cachedPer.ts'
import { placesOfNamesakes } from '../../library/entries/namesakes.ts'

export interface SkillChoice {
  id: string
  name: string
  libraryId: string
  /** What tells it from another one of its name. */
  place: string | null
  description: string
  group: 'builtIn' | 'skill' | 'document'
  /** Of a Skill: whether it is static or dynamic. */
  kindLabel: string | null
  hasFiles: boolean
  /** What is typed after "/". */
  slug: string
}

export type SkillState =
  | { kind: 'none' }
  | { kind: 'chosen'; skill: SkillChoice }
  /** It is no longer in the library. */
  | { kind: 'missing' }

export const MISSING_SKILL =
  "This chat's skill is no longer in your library. Choose another, or No skill."

/** The built-in ones first, then the person's own. */
export const chatSkillChoices = cachedPer((prompts: readonly ListedPrompt[]) =>
  cachedPer((folders: readonly Folder[]): SkillChoice[] => {
    const skills = prompts.filter(isChatSkill)
    const placeOf = placesOfNamesakes(skills, folders)
    const own = skills.map((prompt) => ({ ...toChoice(prompt), place: placeOf(prompt) }))
    own.sort(
      (a, b) =>
        Number(a.group === 'document') - Number(b.group === 'document') ||
        a.name.localeCompare(b.name),
    )
    return [...CHAT_BUILT_IN_SKILLS.map(builtInChoice), ...own]
  }),
)

/** With the archived one that a chat follows all the same; it isn't offered to others. */
export function skillChoicesFor(
  skillId: string | null,
  choices: readonly SkillChoice[],
  archivedPrompts: readonly ListedPrompt[],
): readonly SkillChoice[] {
  const archived = archivedPrompts.find(({ id }) => id === skillId)
  return archived && isChatSkill(archived)
    ? [...choices, { ...toChoice(archived), name: `${archived.name} (archived)` }]
    : choices
}

export function skillState(id: string | null, choices: readonly SkillChoice[]): SkillState {
  if (id === null) return { kind: 'none' }
  const builtIn = builtInSkill(id)
  const skill = choices.find((choice) => choice.id === id) ?? (builtIn && builtInChoice(builtIn))
  return skill ? { kind: 'chosen', skill } : { kind: 'missing' }
}

export function chosenSkill(
  id: string | null,
  choices: readonly SkillChoice[],
): SkillChoice | null {
  const state = skillState(id, choices)
  return state.kind === 'chosen' ? state.skill : null
}

function slugOfTitle(title: string): string {
  const slug = title
    .normalize('NFC')
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, '-')
    .replace(/^-|-$/g, '')
  return slug || 'skill'
}

function toChoice(prompt: ListedPrompt): SkillChoice {
  const { id, name, libraryId, description, kind, skill, skillFileCount = 0 } = prompt
  const isDocument = kind === 'document'
  const ownName = skill?.name?.trim() ?? ''
  return {
    id,
    name,
    libraryId,
    place: null,
    description,
    group: isDocument ? 'document' : 'skill',
    kindLabel: isDocument ? null : promptKindLabel(prompt),
    hasFiles: skillFileCount > 0,
    slug: ownName !== '' && !/\s/.test(ownName) ? ownName : slugOfTitle(ownName || name),
  }
}

function builtInChoice({ id, name, description }: BuiltInChatSkill): SkillChoice {
  return {
    id,
    name,
    libraryId: PERSONAL_LIBRARY_ID,
    place: null,
    description,
    group: 'builtIn',
    kindLabel: null,
    hasFiles: false,
    slug: slugOfTitle(name),
  }
}
