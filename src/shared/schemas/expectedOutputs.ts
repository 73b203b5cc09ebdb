/*
 * Checks an expected output, whose attachment comes inside the body as base64 text.
 */
import { z } from 'zod'

const ExpectedOutputAttachmentPayloadSchema = z.strictObject({
  filename: z.string().min(1),
  mimeType: z.string().min(1),
  dataBase64: z.string().min(1),
})

export const ExpectedOutputInputObjectSchema = z.strictObject({
  content: z.string(),
  aiTool: z.string().min(1),
  aiModel: z.string().min(1),
  attachment: ExpectedOutputAttachmentPayloadSchema.nullable().optional(),
})

/**
 * Content of spaces alone passes only with an attachment; null counts as none. The message is put
 * on `content`.
 */
export const ExpectedOutputInputSchema = ExpectedOutputInputObjectSchema.refine(
  ({ content, attachment }) => content.trim() !== '' || attachment,
  { path: ['content'], error: 'content or an attachment is required' },
)
export type ExpectedOutputInput = z.infer<typeof ExpectedOutputInputSchema>
