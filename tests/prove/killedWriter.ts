/**
 * Works on a library, step after step, and answers each with its number, until somebody kills it:
 *
 *     node killedWriter.ts DATA_FOLDER FIRST_STEP [LIFE]
 *
 * LIFE is "states" to answer with the state of the library instead. "STEP:COUNT" kills the program
 * from within, at that write of that step: between two writes a kill from outside hardly ever comes.
 */

import { writeSync } from 'node:fs'
import { StatementSync } from 'node:sqlite'
import { setDataFolder } from '../../src/main/dataFolder.ts'
import { getDb } from '../../src/main/storage/database.ts'
import { initContentKey } from '../../src/main/storage/encryption.ts'
import { testKeystore } from '../../src/main/storage/testLibrary.ts'
import { libraryState } from './libraryState.ts'
import { doStep } from './libraryWork.ts'

const [folder = '', first, life = ''] = process.argv.slice(2)
const [lastStep, writes] = life.split(':').map(Number)
answer('ready')
setDataFolder(folder)
initContentKey(testKeystore)
getDb()
if (life === 'states') answer(libraryState())
for (let number = Number(first); ; number++) {
  if (number === lastStep) dieAfter(writes!)
  doStep(number)
  answer(life === 'states' ? libraryState() : String(number))
}

function dieAfter(writes: number) {
  const { run } = StatementSync.prototype
  let left = writes
  StatementSync.prototype.run = function (this: StatementSync, ...values: Parameters<typeof run>) {
    if (left-- === 0) process.kill(process.pid, 'SIGKILL')
    return run.apply(this, values)
  } as typeof run
}

function answer(text: string) {
  writeSync(1, `${text}\n`)
}
