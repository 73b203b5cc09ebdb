// Long proofs, run by `npm run prove`; `npm test` runs a short sample of each.

import { proveHostile } from './hostile.ts'
import { proveKills } from './kill.ts'

await proveKills(100)
await proveHostile(100_000)
