/** What a computer of a history does when it is told to. */

import { readFileSync, writeFileSync } from 'node:fs'
import { closeDb, getDb } from '../../../src/main/storage/database.ts'
import { thisDeviceId } from '../../../src/main/storage/device.ts'
import { adoptTeamLibrary } from '../../../src/main/storage/libraries.ts'
import { withoutSyncCapture, withTransaction } from '../../../src/main/storage/transactions.ts'
import { openTestLibrary } from '../../../src/main/storage/testLibrary.ts'
import { applyPayload } from '../../../src/main/sync/changes/apply.ts'
import { orderForReaders, waitingRows } from '../../../src/main/sync/changes/outbox.ts'
import type { ChangeMeta, ChangePayload } from '../../../src/main/sync/changes/payload.ts'
import { readPayload } from '../../../src/main/sync/changes/readPayload.ts'
