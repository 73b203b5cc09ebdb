import { z } from 'zod'

/** A recovery kit as the person supplies it: its file, read or as text, and its code. */
export const KitSchema = z.strictObject({
  file: z.union([z.string().min(1), z.record(z.string(), z.unknown())]),
  code: z.string().min(1).max(100),
})

export type KitInput = z.infer<typeof KitSchema>

/** The file half of a kit, its members in the order in which it is saved. */
export type RecoveryKitFile = {
  format: 'bw-recovery-kit/1'
  personId: string
  approvalCode: string
  displayName: string
  createdAt: string
  /** These three in base64. */
  salt: string
  nonce: string
  sealed: string
}

/** A new kit, handed to the person once: the code is stored nowhere. */
export type RecoveryKit = {
  fileName: string
  file: RecoveryKitFile
  code: string
  /** After new keys: the names of the libraries here that this kit is for. */
  newKitFor?: string[]
  /** The names of those where only the kit from before helps so far. */
  oldKitFor?: string[]
}

/** One that waits to be collected. */
export type PendingKit = RecoveryKit & { createdAt: string }

export const KitCheckSchema = z.strictObject({ kit: KitSchema })

export const NewKitSchema = z.strictObject({
  currentKit: KitSchema.optional(),
  appLockPassword: z.string().max(1000).optional(),
  newIdentity: z.boolean().optional(),
})

export type NewKitInput = z.infer<typeof NewKitSchema>

export const RejoinSchema = z.strictObject({ kit: KitSchema.optional() })

export const AppLockKitResetSchema = z.strictObject({
  kit: KitSchema,
  newPassword: z.string().min(1),
})
