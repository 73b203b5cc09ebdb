// npm test: types, lint and format, and every test, side by side.
// npm test -- FILE…: only the tests in these files.

import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { root, setUp } from './setup.js'

const files = process.argv.slice(2)
const node = setUp()
const env = { ...process.env, NODE_COMPILE_CACHE: join(root, 'node_modules', '.cache', 'node') }

const checks = [
  run('Tests', [
    '--test',
    '--test-reporter=dot',
    '--test-timeout=300000',
    ...(files.length ? files : allTests()),
  ]),
]
if (files.length === 0) {
  checks.push(run('Types', ['node_modules/typescript/bin/tsc', '-p', '.']))
  checks.push(
    run('Lint and format', [
      'node_modules/@biomejs/biome/bin/biome',
      'check',
      '--error-on-warnings',
    ]),
  )
}
const passed = await Promise.all(checks)
process.exit(passed.every(Boolean) ? 0 : 1)

function allTests() {
  return ['{src,tests,bench}/**/*.test.ts']
}

/** Runs one check and prints what it said when it is done; gives whether it passed. */
function run(name, args) {
  const startedAt = Date.now()
  const child = spawn(node, args, { cwd: root, env, stdio: ['ignore', 'pipe', 'pipe'] })
  const output = []
  child.stdout.on('data', (piece) => output.push(piece))
  child.stderr.on('data', (piece) => output.push(piece))
  return new Promise((resolve) => {
    child.on('close', (code) => {
      const seconds = ((Date.now() - startedAt) / 1000).toFixed(1)
      const passed = code === 0
      if (!passed) process.stdout.write(`\n${Buffer.concat(output)}\n`)
      console.log(`${passed ? 'passed' : 'FAILED'}  ${name}  (${seconds} s)`)
      resolve(passed)
    })
  })
}
