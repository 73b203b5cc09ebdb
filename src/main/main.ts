/**
 * What runs first: finds the data folder, opens the log and makes sure that no other copy works
 * in that folder. Only then is the rest of the back end loaded.
 */

import { acquireSingleInstance } from '../platform/singleInstance.ts'
import { dataFolder } from './dataFolder.ts'
import { accountRedaction } from './diagnostics/accountRedaction.ts'
import { installDiagnosticsLog } from './diagnostics/log.ts'
import type { RedactionInput } from './diagnostics/redaction.ts'
import { handleSecondStart } from './shell/mainWindow.ts'
import { pinRealUserDataPath } from './shell/userData.ts'

pinRealUserDataPath()
let readRedaction: () => RedactionInput = accountRedaction
installDiagnosticsLog({ dir: dataFolder(), redaction: () => readRedaction() })

const instance = await acquireSingleInstance(dataFolder(), process.argv.slice(2), handleSecondStart)
if (instance) {
  const { appRedaction } = await import('./diagnostics/sources.ts')
  readRedaction = appRedaction
  const { start } = await import('./start.ts')
  await start(instance)
}
