import { z } from 'zod'

export const AppLockPasswordSchema = z.strictObject({ password: z.string().min(1) })

/** The current password is asked for while there is one. */
export const AppLockEnableSchema = z.strictObject({
  password: z.string().min(1),
  currentPassword: z.string().optional(),
})

export const AppLockChangePasswordSchema = z.strictObject({
  newPassword: z.string().min(1),
  currentPassword: z.string().optional(),
})

export const AppLockOptionalPasswordSchema = z.strictObject({ password: z.string().optional() })
