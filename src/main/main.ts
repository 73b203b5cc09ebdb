/**
 * What runs first: finds the data folder, opens the log and makes sure that no other copy works
 * in that folder. Only then is the rest of the back end loaded.
 */

import { acquireSingleInstance } from '../platform/singleInstance.ts'
import { dataFolder } from './dataFolder.ts'
import { accountRedaction } from './log/accountRedaction.ts'
import { installDiagnosticsLog } from './log/log.ts'
import type { RedactionInput } from './log/redaction.ts'
import { handleSecondStart } from './shell/mainWindow.ts'
import { pinRealUserDataPath } from './userData.ts'

pinRealUserDataPath()
let readRedaction: () => RedactionInput = accountRedaction
installDiagnosticsLog({ dir: dataFolder(), redaction: () => readRedaction() })

const args = process.argv.slice(2)
const instance = await acquireSingleInstance(dataFolder(), args, handleSecondStart).catch(
  endWithoutFolder,
)
if (instance) {
  const { appRedaction } = await import('./diagnostics/sources.ts')
  readRedaction = appRedaction
  const { start } = await import('./start.ts')
  await start(instance)
}

/** Nothing can run without its folder, and there may be no log to tell why. */
async function endWithoutFolder(error: Error): Promise<never> {
  const problem = `Brindlewick can't use its data folder ${dataFolder()}: ${error.message}`
  console.error(problem)
  const { showStartProblem } = await import('./shell/startProblem.ts')
  await showStartProblem(problem, ['Close']).catch(console.error)
  process.exit(1)
}
