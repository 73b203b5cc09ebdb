/**
 * What runs first: finds the data folder, opens the log, makes sure that no other copy works in
 * that folder, and has the browser start. Meanwhile the rest of the back end is loaded.
 */

import { acquireSingleInstance } from '../platform/singleInstance.ts'
import { dataFolder } from './dataFolder.ts'
import { accountRedaction } from './log/accountRedaction.ts'
import { installDiagnosticsLog } from './log/log.ts'
import type { RedactionInput } from './log/redaction.ts'
import { startBrowserEarly } from './shell/earlyBrowser.ts'
import { handleSecondStart } from './shell/mainWindow.ts'
import { testSetting } from './testSetting.ts'
import { pinRealUserDataPath } from './userData.ts'

pinRealUserDataPath()
let readRedaction: () => RedactionInput = accountRedaction
installDiagnosticsLog({ dir: dataFolder(), redaction: () => readRedaction() })

const args = process.argv.slice(2)
const instance = await acquireSingleInstance(dataFolder(), args, handleSecondStart).catch(
  endWithoutFolder,
)
if (instance) {
  // However this process ends, it leaves no lock and no socket behind.
  process.on('exit', () => instance.release())
  const browser = testSetting('BRINDLEWICK_TEST_NO_WINDOW') ? null : startBrowserEarly()
  const { appRedaction } = await import('./diagnostics/sources.ts')
  readRedaction = appRedaction
  const { start } = await import('./start.ts')
  await start(instance, browser)
} else {
  console.log('Brindlewick is open already: its window comes to the front.')
}

/** Nothing can run without its folder, and there may be no log to tell why. */
async function endWithoutFolder(error: Error): Promise<never> {
  const problem = `Brindlewick can't use its data folder ${dataFolder()}: ${error.message}`
  console.error(problem)
  const { showStartProblem } = await import('./shell/startProblem.ts')
  await showStartProblem(problem, ['Close']).catch(console.error)
  process.exit(1)
}
