/** The changes that can be made to a member list. Several are signed as one new version. */

import type { LibraryRole } from '../../../shared/items.ts'
import type { DevicePublic, PersonPublic } from '../format/ids.ts'
import type { DeviceCertificate, DeviceVoucher } from '../format/proofs.ts'
import type { LibraryRecordSettings, VerifiedBoundary } from '../format/records.ts'

export type MemberListOp =
  | {
      type: 'add-member'
      memberId: string
      role: LibraryRole
      identity: PersonPublic
      device: DevicePublic
      certificate: DeviceCertificate
      displayName: string
    }
  | {
      type: 'attach-device'
      memberId: string
      device: DevicePublic
      certificate: DeviceCertificate | null
      voucher: DeviceVoucher | null
    }
  /** `asCopy`: its keys aren't lost, they only exist twice. */
  | { type: 'revoke-device'; deviceId: string; asCopy?: true }
  /** `behind`: what has arrived behind the gap, through this line, counts for everybody. */
  | {
      type: 'abandon-gap'
      deviceId: string
      through: number
      behind?: VerifiedBoundary
    }
  | { type: 'remove-member'; memberId: string }
  | {
      type: 'reinvite'
      memberId: string
      device: DevicePublic
      certificate: DeviceCertificate
      displayName?: string
    }
  | { type: 'set-role'; memberId: string; role: LibraryRole }
  | { type: 'transfer'; memberId: string }
  | { type: 'hand-approving'; deviceId: string }
  | {
      type: 'reset-identity'
      memberId: string
      identity: PersonPublic
      device: DevicePublic
      certificate: DeviceCertificate
      revokeOthers: boolean
    }
  | { type: 'settings'; settings: Partial<LibraryRecordSettings> }
  | { type: 'rename'; name: string }
  | { type: 'display-name'; memberId: string; name: string }
  | { type: 'close' }
