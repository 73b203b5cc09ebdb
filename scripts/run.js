// Runs a TypeScript file after the same set-up as `npm start`: node scripts/run.js FILE [ARGUMENTS]

import { runWithNode } from './runWithNode.js'
import { setUp } from './setup.js'

const [file, ...args] = process.argv.slice(2)
runWithNode(await setUp(), file, args)
