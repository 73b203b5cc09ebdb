import {
  ApproveRequestSchema,
  HandApprovingSchema,
  LibraryConnectSchema,
  LibraryFolderSchema,
  LibraryJoinSchema,
  LibraryRestoreSchema,
  MemberPatchSchema,
  RevokeDevicesSchema,
  SkipGapSchema,
  TakeApprovingSchema,
  TakeLeftOutSchema,
} from '../../../shared/schemas/sharing.ts'
import { copyUnshared } from '../../bundles/copyUnshared.ts'
import { inOwnFolder } from '../../ownFolders.ts'
import { doubtfulWith } from '../../sync/answers/doubtfulWith.ts'
import { listMembers } from '../../sync/answers/members.ts'
import { getSyncStatus } from '../../sync/answers/syncStatus.ts'
import { connectLibrary } from '../../sync/flows/connect.ts'
import {
  chooseFolderAgain,
  dismissIssue,
  putInNewFolder,
  resyncLibrary,
} from '../../sync/flows/folders.ts'
import { inviteLine } from '../../sync/flows/invite.ts'
import { joinLibrary } from '../../sync/flows/join.ts'
import { takeApprovingRoleWithKit } from '../../sync/flows/kits.ts'
import { deleteForEveryone, stopSyncingHere } from '../../sync/flows/leave.ts'
import { chooseList, listsToChoose } from '../../sync/flows/lists.ts'
import {
  handApprovingRole,
  removeMember,
  revokeAndSkipGap,
  revokeDevices,
  setMemberRole,
  transferPrimary,
  updateRecord,
} from '../../sync/flows/memberActions.ts'
import {
  approveRequest,
  declineRequest,
  describeRequest,
  vouchedBy,
  vouchForDevice,
} from '../../sync/flows/requests.ts'
import { restoreFromRecoveryKit } from '../../sync/flows/restore.ts'
import { takeLeftOut } from '../../sync/flows/takeLeftOut.ts'
import { syncLibrary } from '../../sync/pass.ts'
import { syncAll } from '../../sync/scheduler.ts'
import { assertVisible } from '../requestHelpers.ts'
import { route } from '../route.ts'

/** What changes a library answers how it stands afterwards, so that the window needn't ask again. */
export const syncRoutes = [
  route('POST', '/sync/now', { status: 204 }, syncAll),
  route('GET', '/libraries/:id/sync', {}, ({ id }) => {
    assertVisible(id)
    return getSyncStatus(id)
  }),
  route('POST', '/libraries/:id/sync', {}, async ({ id }) => {
    assertVisible(id)
    return (await syncLibrary(id)) ?? getSyncStatus(id)
  }),
  route('POST', '/libraries/:id/resync', {}, async ({ id }) => {
    await resyncLibrary(id)
    return getSyncStatus(id)
  }),
  route('GET', '/libraries/:id/lists', {}, ({ id }) => {
    assertVisible(id)
    return listsToChoose(id)
  }),
  route('POST', '/libraries/:id/lists/:list/choose', {}, async ({ id, params }) => {
    await chooseList(id, params.list)
    return getSyncStatus(id)
  }),
  route('POST', '/libraries/:id/copy-unshared', {}, async ({ id }) => {
    assertVisible(id)
    const summary = await copyUnshared(id)
    await syncLibrary(id)
    return summary
  }),
  route('POST', '/libraries/:id/issues/:code/:key/dismiss', {}, ({ id, params }) => {
    assertVisible(id)
    dismissIssue(id, params.code, params.key)
    return getSyncStatus(id)
  }),

  route('POST', '/libraries/:id/connect', { body: LibraryConnectSchema }, ({ id, body }) => {
    const { location, kit, createFolder = false } = body
    const connect = () => connectLibrary(id, location, kit)
    return createFolder ? inOwnFolder(location, connect) : connect()
  }),
  route('POST', '/libraries/:id/folder', { body: LibraryFolderSchema }, ({ id, body }) =>
    chooseFolderAgain(id, body.location),
  ),
  route('POST', '/libraries/:id/new-folder', { body: LibraryFolderSchema }, ({ id, body }) =>
    inOwnFolder(body.location, () => putInNewFolder(id, body.location)),
  ),
  route('GET', '/libraries/:id/invite', {}, ({ id }) => {
    assertVisible(id)
    return { invite: inviteLine(id) }
  }),
  route('POST', '/libraries/join', { body: LibraryJoinSchema, status: 201 }, ({ body }) =>
    joinLibrary(body),
  ),
  route('POST', '/libraries/restore', { body: LibraryRestoreSchema }, ({ body }) =>
    restoreFromRecoveryKit(body),
  ),
  route('POST', '/libraries/:id/delete-for-everyone', { status: 204 }, ({ id }) =>
    deleteForEveryone(id),
  ),
  route('POST', '/libraries/:id/stop-syncing', { status: 204 }, ({ id }) => stopSyncingHere(id)),

  route('GET', '/libraries/:id/members', {}, ({ id }) => {
    assertVisible(id)
    return listMembers(id)
  }),
  route(
    'PATCH',
    '/libraries/:id/members/:memberId',
    { body: MemberPatchSchema },
    async ({ id, params: { memberId }, body: { role, displayName } }) => {
      if (role) await setMemberRole(id, memberId, role)
      if (displayName) {
        await updateRecord(id, { displayNames: new Map([[memberId, displayName]]) })
      }
      return listMembers(id)
    },
  ),
  route('POST', '/libraries/:id/members/:memberId/remove', {}, async ({ id, params }) => {
    await removeMember(id, params.memberId)
    return getSyncStatus(id)
  }),
  route('POST', '/libraries/:id/members/:memberId/transfer', {}, async ({ id, params }) => {
    await transferPrimary(id, params.memberId)
    return listMembers(id)
  }),

  route('GET', '/libraries/:id/requests/:deviceId', {}, ({ id, params }) =>
    describeRequest(id, params.deviceId),
  ),
  route(
    'POST',
    '/libraries/:id/requests/:deviceId/approve',
    { body: ApproveRequestSchema },
    async ({ id, params, body }) => {
      await approveRequest(id, params.deviceId, body)
      return getSyncStatus(id)
    },
  ),
  route('POST', '/libraries/:id/requests/:deviceId/decline', {}, async ({ id, params }) => {
    assertVisible(id)
    await declineRequest(id, params.deviceId)
    return getSyncStatus(id)
  }),
  route('POST', '/libraries/:id/requests/:deviceId/vouch', {}, async ({ id, params }) => {
    await vouchForDevice(id, params.deviceId)
    return getSyncStatus(id)
  }),

  route('GET', '/libraries/:id/devices/:deviceId/vouched', {}, ({ id, params }) => {
    assertVisible(id)
    const deviceIds = vouchedBy(id, params.deviceId)
    return { deviceIds, doubtful: doubtfulWith(id, params.deviceId, deviceIds) }
  }),
  route(
    'POST',
    '/libraries/:id/devices/revoke',
    { body: RevokeDevicesSchema },
    async ({ id, body: { deviceIds, asCopy, known } }) => {
      await revokeDevices(id, deviceIds, { asCopy, known })
      return listMembers(id)
    },
  ),
  route(
    'POST',
    '/libraries/:id/devices/:deviceId/skip-gap',
    { body: SkipGapSchema },
    ({ id, params, body }) => revokeAndSkipGap(id, params.deviceId, body.through),
  ),
  route(
    'POST',
    '/libraries/:id/devices/:deviceId/take-left-out',
    { body: TakeLeftOutSchema },
    ({ id, params, body }) => takeLeftOut(id, params.deviceId, body.named),
  ),
  route(
    'POST',
    '/libraries/:id/approving-pc',
    { body: HandApprovingSchema },
    async ({ id, body }) => {
      await handApprovingRole(id, body.deviceId)
      return listMembers(id)
    },
  ),
  route(
    'POST',
    '/libraries/:id/approving-pc/kit',
    { body: TakeApprovingSchema },
    async ({ id, body }) => {
      await takeApprovingRoleWithKit(id, body.kit)
      return getSyncStatus(id)
    },
  ),
]
