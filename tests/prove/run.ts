// Long proofs, run by `npm run prove`; `npm test` runs a short sample of each.

import { proveEditor } from './editor.ts'
import { proveHostile } from './hostile.ts'
import { proveKills } from './kill.ts'

await proveEditor(10_000)
await proveKills(100)
await proveHostile(100_000)
