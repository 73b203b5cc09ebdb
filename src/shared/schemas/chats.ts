/*
 * Checks the bodies of the chat routes: creating and changing a chat, sending, drafts, approvals
 * and retries. Changing a chat takes the same fields as creating one, and a title.
 */
import { z } from 'zod'
import { APPROVAL_DECISIONS, CHAT_MESSAGE_TEXT_LIMIT, CHAT_TITLE_MAX } from '../chat/chats.ts'
import { AiProviderIdSchema, MAX_MODEL_NAME_LENGTH } from './settings.ts'

/**
 * Has no minimum, so an empty model name passes, unlike an empty skill id.
 */
const ChatModelSchema = z.string().trim().max(MAX_MODEL_NAME_LENGTH)
const ChatSkillIdSchema = z.string().trim().min(1).max(200).nullable()

export const ChatCreateSchema = z.strictObject({
  provider: AiProviderIdSchema.optional(),
  model: ChatModelSchema.optional(),
  skillId: ChatSkillIdSchema.optional(),
})

export type ChatInput = z.infer<typeof ChatCreateSchema>

/**
 * A field that is undefined counts as no change, but null is one: `{ skillId: null }` passes,
 * while `{}` and `{ title: undefined }` are refused.
 */
export const ChatPatchSchema = z
  .strictObject({
    title: z
      .string()
      .trim()
      .min(1)
      .max(CHAT_TITLE_MAX)
      .refine((title) => !/[\r\n]/.test(title), 'must be a single line')
      .optional(),
    ...ChatCreateSchema.shape,
  })
  .refine((patch) => Object.values(patch).some((value) => value !== undefined), 'Nothing to change')
export type ChatPatch = z.infer<typeof ChatPatchSchema>

/** The text is kept as it was typed. */
export const ChatSendSchema = z.strictObject({
  content: z
    .string()
    .max(CHAT_MESSAGE_TEXT_LIMIT)
    .refine((text) => text.trim() !== '', 'Required'),
  promptId: z.uuid().nullable().optional(),
  stream: z.boolean().optional(),
})
export type ChatSendInput = z.infer<typeof ChatSendSchema>

/** It may be longer than what can be sent: that is said when it is. */
export const ChatDraftSchema = z.strictObject({ text: z.string() })

export const ChatApprovalSchema = z.strictObject({
  decision: z.enum(APPROVAL_DECISIONS),
})

export const ChatRetrySchema = z.strictObject({ stream: z.boolean().optional() })
