/*
 * Checks what the AI routes take in: keys, connection tests, run outcomes, activity queries and
 * assist requests, and gives the types of some answers. The strict objects refuse any field they
 * don't name. An assist request is checked in two steps, first each field by itself, then the
 * rules that depend on its target.
 */
import { z } from 'zod'
import {
  AI_ASSIST_INSTRUCTION_LIMIT,
  AI_ASSIST_MARKDOWN_DOC_TEXT_LIMIT,
  AI_ASSIST_NAME_LIMIT,
  aiAssistTextLimit,
} from '../ai/limits.ts'
import type { EvaluatedKind } from '../ai/targets.ts'
import { AI_ASSIST_TARGETS, isEvaluationTarget } from '../ai/targets.ts'
import { queryNumber, queryTime } from './queries.ts'
import { AiProviderIdSchema, MAX_MODEL_NAME_LENGTH } from './settings.ts'

/**
 * Trimmed before it is measured, so a name of spaces alone is refused as empty.
 */
const modelSchema = z.string().trim().min(1).max(MAX_MODEL_NAME_LENGTH)

export const AiKeyInputSchema = z.strictObject({
  key: z.string().trim().max(4096).optional(),
  baseUrl: z.string().trim().max(2048).optional(),
})
export type AiKeyInput = z.infer<typeof AiKeyInputSchema>

export const AiTestBodySchema = z.strictObject({ model: modelSchema.optional() })

export const AiRunOutcomeBodySchema = z.strictObject({ outcome: z.enum(['accepted', 'discarded']) })

export const AiActivityQuerySchema = z.strictObject({
  since: queryTime.optional(),
  recentLimit: queryNumber.min(1).max(50).optional(),
})

/**
 * A rewrite sends its text; there, `itemId` only links the run to its item in the log.
 * An evaluation names the saved item that it reads.
 */
export const AiAssistBodySchema = z
  .strictObject({
    target: z.enum(AI_ASSIST_TARGETS),
    itemId: z.uuid().nullable().optional(),
    itemKind: z.enum(['block', 'prompt']).optional(),
    blockType: z.string().trim().min(1).max(100).optional(),
    name: z.string().trim().max(AI_ASSIST_NAME_LIMIT).optional(),
    text: z.string().max(AI_ASSIST_MARKDOWN_DOC_TEXT_LIMIT).optional(),
    instruction: z
      .string()
      .trim()
      .max(AI_ASSIST_INSTRUCTION_LIMIT)
      .refine((text) => !text.includes('\n'), 'must be a single line')
      .optional(),
    provider: AiProviderIdSchema.optional(),
    model: modelSchema.optional(),
    stream: z.boolean().optional(),
  })
  .superRefine(({ target, itemId, itemKind, text }, context) => {
    // Adds an issue to one field and goes on, so a rewrite without a text but with an `itemKind`
    // gets both messages at once.
    const refuse = (field: string, message: string) =>
      context.addIssue({ code: 'custom', path: [field], message })

    // An evaluation needs the id of a saved item; null counts as missing here, though the shape
    // above allows it.
    if (isEvaluationTarget(target)) {
      if (!itemId) refuse('itemId', 'Required')
    } else {
      // Only a missing text is refused: an empty one passes.
      if (text === undefined) refuse('text', 'Required')
      if (itemKind) refuse('itemKind', 'Only an evaluation names the kind of item')
    }
    // The shape can't know the target, so its maximum is the same for all; this one is the
    // target's own. A text of exactly the limit passes, and a missing one counts as length 0.
    const limit = aiAssistTextLimit(target)
    if ((text ?? '').length > limit) {
      refuse('text', `Too big: expected string to have <=${limit} characters`)
    }
  })
export type AiAssistBody = z.infer<typeof AiAssistBodySchema>

/** The answer to a connection test. */
export type AiTestResult = { ok: true; model: string; reply: string }

/** A saved item as an evaluation reads it. */
export type EvaluationItem = {
  kind: EvaluatedKind
  name: string
  blockType: string
  text: string
  /** With the values of its variables, as a copy has them. */
  filledText: string
  blocks: { type: string; name: string; text: string }[]
}
