/*
 * Checks the grouping of backups by local day and computer, and the wording of sizes around the
 * limits between units. The dates are built from local parts, so the expected days hold in
 * whatever time zone the tests run.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { BackupFileInfo } from '../../../../../shared/backups.ts'
import { groupBackups, sizeLabel } from './groupBackups.ts'

test('backups stand by the days of this time zone and by their computers, the newest first', () => {
  // Months count from 0, so 11 is December and this is 30 December 2026, 9:00.
  const now = new Date(2026, 11, 30, 9)
  const at = (deviceName: string, ...time: [number, number, number, number, number]) =>
    ({ deviceName, createdAt: new Date(...time).toISOString() }) as BackupFileInfo
  // Given out of order on purpose: Desk comes first today because its 8:00 backup is newer than
  // Shop's 7:00 one, and 23:50 and 0:10 fall on different days though 20 minutes apart.
  const files = [
    at('Desk', 2025, 11, 30, 12, 0),
    at('Desk', 2026, 11, 29, 23, 50),
    at('Shop', 2026, 11, 30, 0, 10),
    at('Desk', 2026, 11, 30, 8, 0),
    at('Shop', 2026, 11, 30, 7, 0),
  ]
  const days = groupBackups(files, now)
  assert.deepEqual(
    days.map(({ devices }) => devices.map((each) => [each.deviceName, each.files.length])),
    [
      [
        ['Desk', 1],
        ['Shop', 2],
      ],
      [['Desk', 1]],
      [['Desk', 1]],
    ],
  )
  assert.deepEqual([days[0].label, days[1].label], ['Today', 'Yesterday'])
  assert.match(days[2].label, /2025/)
})

test('sizes', () => {
  // 1,048,575 is one byte short of a megabyte, so it is still told in KB and rounds up to 1024.
  assert.deepEqual([1023, 1024, 1_048_575, 4_404_019].map(sizeLabel), [
    '1023 bytes',
    '1 KB',
    '1024 KB',
    '4.2 MB',
  ])
})
