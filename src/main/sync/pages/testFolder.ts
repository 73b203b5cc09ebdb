/** A library with a shared folder for tests, and other members' computers that write there by hand. */

import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import type { TestContext } from 'node:test'
import { getDb } from '../../storage/database.ts'
import { adoptTeamLibrary, applyLibraryRecord } from '../../storage/libraries.ts'
import { testKeystore } from '../../storage/testLibrary.ts'
import type { ChangePayload } from '../changes/items/payload.ts'
import { SharedFolder } from '../folder/sharedFolder.ts'
import { canonicalBytes } from '../format/canonical.ts'
import { signValue } from '../format/crypto.ts'
import { type DeviceKeys, FORMAT } from '../format/ids.ts'
import { encodeKeys } from '../format/keys.ts'
import { LIBRARY_FILE, pagePath, ZERO64 } from '../format/layout.ts'
import {
  type ChangeHeader,
  type ChangeLine,
  decodeChange,
  encodeChange,
  pageHeader,
  parsePage,
  serializePage,
  sHash,
  verifyChange,
} from '../format/pages.ts'
import { recordFileBytes, recordPath, versionHash } from '../format/records.ts'
import type { MemberListOp } from '../members/operations.ts'
import {
  addMember,
  byPc,
  foundLibrary,
  newPerson,
  nextVersion,
  type TestVersion,
} from '../members/testTeam.ts'
import { syncLibrary } from '../pass.ts'
import { seenBoundaries } from '../store/boundaries.ts'
import { ensureDeviceKeys } from '../store/deviceKeys.ts'
import { saveChain, saveEpochKeys } from '../store/records.ts'
import { insertSyncRow, updateSyncRow } from '../store/syncRow.ts'
import { openTestSync } from '../testHost.ts'

export const TEAM = 'team'

const DAY_MS = 24 * 60 * 60 * 1000
const TEST_MS = 30_000

/** Each day has a page of its own. This clock is ahead where the day would end during the test. */
function clockWithinDay() {
  const left = DAY_MS - (Date.now() % DAY_MS)
  const ahead = left < TEST_MS ? left : 0
  return () => new Date(Date.now() + ahead)
}

/** Ana owns the library, and this is her computer. Dan edits it from his. */
export async function openTestFolder(t: TestContext, now = clockWithinDay()) {
  const root = mkdtempSync(join(tmpdir(), 'brindlewick-shared-'))
  t.after(() => rmSync(root, { recursive: true, force: true }))
  const dataFolder = await openTestSync(t, { openFolder: (path) => new SharedFolder(path), now })

  const [ana, dan] = [newPerson(), newPerson()]
  const { lib, first } = foundLibrary(ana)
  const versions: TestVersion[] = [first]
  const [pc] = ana.pcs
  const keyFile = join(dataFolder, 'device-keys.enc')
  writeFileSync(keyFile, testKeystore.wrap(JSON.stringify(encodeKeys(pc))))
  ensureDeviceKeys(getDb())
  adoptTeamLibrary(TEAM, 'Team', root)
  const settings = {
    aiAppAccess: 'off',
    attachmentMaxBytes: 1000,
    aiAppChangesPerHour: null,
  } as const
  applyLibraryRecord(TEAM, { name: 'Team', role: 'owner', settings })
  const file = signValue(
    { format: FORMAT, kind: 'library', createdAt: '', minReader: 1, ...lib } as const,
    ana.keys.signPrivateKey,
  )
  insertSyncRow(TEAM, lib.libraryId, file)
  put(LIBRARY_FILE, canonicalBytes(file))
  updateSyncRow(TEAM, { member_id: ana.memberId })

  /** Ana signs a change of the member list, by default as far as her computer has read the others. */
  function sign(ops: MemberListOp[], seen = seenBoundaries(TEAM, pc.deviceId)): TestVersion {
    versions.push(nextVersion(lib, versions.at(-1)!, byPc(pc), ops, seen))
    saveChain(
      TEAM,
      versions.map(({ record }) => record),
    )
    saveEpochKeys(TEAM, versions.at(-1)!.epochKeys)
    for (const { record } of versions) put(recordPath(record), recordFileBytes(record))
    return versions.at(-1)!
  }
  sign([addMember(lib, dan, 'editor')])

  function put(path: string, bytes: Uint8Array | string) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), bytes)
  }

  /** Gives the codes of what it left to tell. The others here never say which version they run. */
  async function sync(): Promise<string[]> {
    const { issues } = (await syncLibrary(TEAM))!
    return issues.map(({ code }) => code).filter((code) => code !== 'older-pcs')
  }

  /** What this computer has written into the folder, page by page. */
  function written(): { page: string; lines: WrittenLine[] }[] {
    const pages = join(root, 'pages', pc.deviceId)
    const { epochKeys } = versions.at(-1)!
    return readdirSync(pages)
      .sort()
      .map((page) => ({
        page: page.replace('.page', ''),
        lines: parsePage(readFileSync(join(pages, page))).lines.map((line) => {
          assert.ok(verifyChange(line, pc.signPublicKey))
          const decoded = decodeChange(line, epochKeys.get(line.h.epoch)!)
          assert.ok(!decoded.error)
          return { ...line.h, hash: sHash(line.s), payload: decoded.payload as ChangePayload }
        }),
      }))
  }

  const folder: TestFolder = { lib, head: () => versions.at(-1)!, put }
  const otherPc = (keys: DeviceKeys) => new OtherPc(keys, folder)
  const danPc = otherPc(dan.pcs[0])
  const { head } = folder
  return { root, lib, head, ana, dan, pc, sign, put, sync, written, otherPc, danPc }
}

/** Has the shared folder answer otherwise for one of its files. */
export function onRead(t: TestContext, path: string, answer: () => Promise<Uint8Array>) {
  const { read } = SharedFolder.prototype
  return t.mock.method(
    SharedFolder.prototype,
    'read',
    function (this: SharedFolder, ...args: [string, number]) {
      return args[0] === path ? answer() : read.apply(this, args)
    },
  )
}

type WrittenLine = ChangeHeader & { hash: string; payload: ChangePayload }

type TestFolder = {
  lib: { libraryId: string }
  head: () => TestVersion
  put: (path: string, bytes: Uint8Array) => void
}

/** A change that makes or renames a folder of the library. */
export function folderChange(id: string, name: string) {
  const row = { name, parent_id: null, created_at: '', updated_at: '' }
  return { kind: 'folder', op: 'upsert', id, row, via: 'app', aiAssist: null }
}

/** Another computer, with its lines as it has written them. */
export class OtherPc {
  readonly keys: DeviceKeys
  readonly lines: ChangeLine[] = []
  readonly #folder: TestFolder

  constructor(keys: DeviceKeys, folder: TestFolder) {
    this.keys = keys
    this.#folder = folder
  }

  /** Adds a line, with whatever its header should say instead. */
  add(payload: object, header: Partial<ChangeHeader> = {}): ChangeLine {
    const { lib, head } = this.#folder
    const { record, epochKeys } = head()
    const last = this.lines.at(-1)
    const h: ChangeHeader = {
      format: FORMAT,
      kind: 'change',
      libraryId: lib.libraryId,
      deviceId: this.keys.deviceId,
      seq: (last?.h.seq ?? 0) + 1,
      prev: last ? sHash(last.s) : ZERO64,
      epoch: record.keyring.epoch,
      record: versionHash(record),
      ts: new Date().toISOString(),
      ...header,
    }
    const key = epochKeys.get(record.keyring.epoch)!
    const line = encodeChange(h, payload, key, this.keys.signPrivateKey)
    this.lines.push(line)
    return line
  }

  /**
   * Puts lines into one of its pages; all of them, if none are named. The page is of a day to come: one of a
   * past day isn't looked at again.
   */
  send(page = '9031-01-01-0001', lines: readonly ChangeLine[] = this.lines) {
    this.#folder.put(pagePath(this.keys.deviceId, page), this.page(page, lines))
  }

  page(page: string, lines: readonly ChangeLine[]): Uint8Array {
    const header = pageHeader({
      libraryId: this.#folder.lib.libraryId,
      deviceId: this.keys.deviceId,
      page,
      openedAt: '',
      firstSeq: lines[0]?.h.seq ?? 1,
    })
    return serializePage(header, lines)
  }
}
