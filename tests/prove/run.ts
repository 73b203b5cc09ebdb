/** Long proofs, run by `npm run prove`; `npm test` runs a short sample of each. */

import { proveEditor } from './editor.ts'
import { proveHostile } from './hostile.ts'
import { proveKills } from './kill.ts'

await proveEditor(10_000)
console.log('passed  10,000 random texts through the block editor')
await proveKills(100)
console.log('passed  100 kills while saving')
await proveHostile(100_000)
console.log('passed  100,000 hostile requests')
