// Starts Brindlewick. Runs on any Node from 20 on, also before anything is installed.

import { buildAgentProgram, buildInterface } from './scripts/build.js'
import { runWithNode } from './scripts/runWithNode.js'
import { setUp } from './scripts/setup.js'

try {
  const node = await setUp()
  await buildInterface()
  await buildAgentProgram()
  runWithNode(node, 'src/main/main.ts', process.argv.slice(2))
} catch (error) {
  console.error(error.message)
  process.exit(1)
}
