/**
 * Adds a block, backs up, answers with the number of blocks in that backup and restores it, with a team
 * library, until somebody kills it:
 *
 *     node killedBackups.ts DATA_FOLDER BACKUP_FOLDER
 */

import { writeSync } from 'node:fs'
import { restoreFromBackup } from '../../src/main/backup/restore.ts'
import { runBackup } from '../../src/main/backup/run.ts'
import { updateBackupSettings } from '../../src/main/backup/settings.ts'
import { createBlock, getBlocks } from '../../src/main/library/blocks/blocks.ts'
import { removeLibraryFromThisPc } from '../../src/main/library/removeLibrary.ts'
import { createLibrary, listLibraries } from '../../src/main/storage/libraries.ts'
import { KEPT_BACKUPS, openComputer, TEAM_BLOCKS } from './backupComputer.ts'

const [dataFolder = '', folder = ''] = process.argv.slice(2)
await openComputer(dataFolder)
await updateBackupSettings({ folder, keep: KEPT_BACKUPS })
const team = listLibraries().find(({ kind }) => kind === 'team') ?? createLibrary({ name: 'Team' })
for (let at = getBlocks(team.id).length; at < TEAM_BLOCKS; at++) {
  createBlock({ type: 'Role', name: `Block ${at}`, content: 'A text.' }, team.id)
}
writeSync(1, 'ready\n')
while (true) {
  createBlock({ type: 'Role', name: 'Block', content: 'A text. '.repeat(100) })
  const count = getBlocks('local').length
  const { fileName, status } = await runBackup()
  if (!fileName) throw new Error(status.lastError ?? 'There was no backup.')
  writeSync(1, `${count}\n`)
  await restoreFromBackup({ folder, fileName, libraryId: 'local' })
  const restored = await restoreFromBackup({ folder, fileName, libraryId: team.id })
  await removeLibraryFromThisPc(restored.libraryId)
}
