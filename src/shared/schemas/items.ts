/**
 * What the schemas of the library's items share. A body passes as it was sent: nothing
 * is trimmed or filled in, and what a missing field means is the library's decision.
 */

import { z } from 'zod'
import { charCount } from '../skills/counts.ts'

export const optionalNullableString = z.string().nullable().optional()
export const idString = z.string().min(1)
/** The id of a prompt or a Skill file inside another item. */
export const itemIdSchema = z.string().min(1).max(64)
export const ratingSchema = z.int().min(1).max(5).nullable().optional()
export const tagsSchema = z.array(z.string()).optional()

export const SaveModeSchema = z.enum(['static', 'dynamic'])
export const PromptFormatSchema = z.enum(['standard', 'markdown', 'set'])
export const PromptOrSkillSchema = z.enum(['prompt', 'skill'])
export const PromptItemKindSchema = z.enum(['prompt', 'skill', 'set', 'document'])

/** A text of at most so many characters, an emoji counting as one. */
export function maxCharacters(limit: number) {
  return z.string().refine((text) => charCount(text) <= limit, `Up to ${limit} characters`)
}
