// Starts Brindlewick. Runs on any Node from 20 on, also before anything is installed.

import { runWithNode } from './scripts/runWithNode.js'
import { setUp } from './scripts/setup.js'

try {
  runWithNode(setUp(), 'src/main/main.ts', process.argv.slice(2))
} catch (error) {
  console.error(error.message)
  process.exit(1)
}
