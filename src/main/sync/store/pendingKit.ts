/** A recovery kit that was made with the person's keys, until the interface has collected it. */

import type { PendingKit } from '../../../shared/schemas/kits.ts'

/** Only ever in memory: the code is stored nowhere. */
let pending: PendingKit | null = null

/** One that was never collected is replaced. */
export function setPendingKit(kit: PendingKit | null) {
  pending = kit
}

export function takePendingKit(): PendingKit | null {
  const kit = pending
  pending = null
  return kit
}

export function hasPendingKit(): boolean {
  return pending !== null
}

export function peekPendingKit(): Pick<PendingKit, 'file' | 'code'> | null {
  return pending && { file: pending.file, code: pending.code }
}
