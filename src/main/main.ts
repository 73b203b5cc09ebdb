/**
 * What runs first: finds the data folder, opens the log and makes sure that no other copy works
 * in that folder. Only then is the rest of the back end loaded at all.
 */

import { acquireSingleInstance } from '../platform/singleInstance.ts'
import { dataFolder } from './dataFolder.ts'
import { installDiagnosticsLog } from './diagnostics/log.ts'
import { handleSecondStart } from './shell/mainWindow.ts'
import { pinRealUserDataPath } from './shell/userData.ts'

pinRealUserDataPath()
const redaction = { current: () => ({}) }
installDiagnosticsLog({ dir: dataFolder(), redaction: () => redaction.current() })

const instance = await acquireSingleInstance(dataFolder(), process.argv.slice(2), handleSecondStart)
if (instance) {
  const { start } = await import('./start.ts')
  await start(instance)
}
