import { z } from 'zod'

/** A recovery kit as the person supplies it: its file, read or as text, and its code. */
export const KitSchema = z.strictObject({
  file: z.union([z.string().min(1), z.record(z.string(), z.unknown())]),
  code: z.string().min(1).max(100),
})

export const KitCheckSchema = z.strictObject({ kit: KitSchema })

export const NewKitSchema = z.strictObject({
  currentKit: KitSchema.optional(),
  appLockPassword: z.string().max(1000).optional(),
  newIdentity: z.boolean().optional(),
})

export const RejoinSchema = z.strictObject({ kit: KitSchema.optional() })

export const AppLockKitResetSchema = z.strictObject({
  kit: KitSchema,
  newPassword: z.string().min(1),
})
