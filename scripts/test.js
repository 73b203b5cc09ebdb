// npm test: types, lint and format, and every test, side by side.
// npm test -- FILE…: only the tests in these files.

import { spawn } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import { root, setUp } from './setup.js'

const files = process.argv.slice(2)
const node = await setUp()
const env = { ...process.env, NODE_COMPILE_CACHE: join(root, 'node_modules', '.cache', 'node') }

const checks = files.length > 0 ? [() => runTests('Tests', files)] : allChecks()
process.exit((await runAll(checks)) ? 0 : 1)

/** Not all at once: most have a browser and back ends beside them, which would only slow each other down. */
async function runAll(checks) {
  const atOnce = Math.ceil(availableParallelism() / 2) + 2
  const results = []
  const next = async () => {
    for (let check = checks.shift(); check; check = checks.shift()) results.push(await check())
  }
  await Promise.all(Array.from({ length: atOnce }, next))
  return results.every(Boolean)
}

/** What tells most in a moment comes first, then what takes longest. */
function allChecks() {
  const tests = ['src', 'tests', 'bench'].flatMap(testsIn)
  const kinds = new Map(tests.map((file) => [file, kindOf(file)]))
  const ofKind = (kind) => tests.filter((file) => kinds.get(file) === kind)
  return [
    // Several threads would each read most of the types.
    () => run('Types', ['node_modules/typescript/bin/tsc', '-p', '.', '--singleThreaded']),
    () =>
      run('Lint and format', [
        'node_modules/@biomejs/biome/bin/biome',
        'check',
        '--error-on-warnings',
      ]),
    ...inGroups('Tests of pages', ofKind('pages'), 2),
    ...inGroups('Tests together', ofKind('together'), 4),
    () => runTests('Tests with a process each', ofKind('alone')),
  ]
}

function testsIn(folder) {
  return readdirSync(join(root, folder), { recursive: true })
    .filter((file) => file.endsWith('.test.ts'))
    .map((file) => join(folder, file))
    .sort()
}

/**
 * Most files share a process, since starting one takes longer than their tests; those of pages
 * also share its browser. Not so those that say at their top that they change what a whole process
 * shares.
 */
function kindOf(file) {
  const text = readFileSync(join(root, file), 'utf8')
  if (/^\/\/ Needs a process of its own/m.test(text)) return 'alone'
  return /support\/(app|backEnd)\.ts/.test(text) ? 'pages' : 'together'
}

/** Each group loads and compiles the application anew: there are no more than the processors need. */
function inGroups(name, tests, processorsEach) {
  const groups = Math.ceil(availableParallelism() / processorsEach)
  return Array.from(
    { length: groups },
    (_, group) => () =>
      runTests(
        `${name}, ${group + 1} of ${groups}`,
        tests.filter((_, index) => index % groups === group),
        ['--test-isolation=none'],
      ),
  )
}

function runTests(name, tests, options = []) {
  const limit = '--test-timeout=300000'
  // In the course of many tests, Node would forget much of what it has compiled, and compile it
  // anew. All have the option, since only those with the same ones share what they have compiled.
  const shared = ['--test', '--test-reporter=dot', limit, '--no-flush-bytecode']
  return run(name, [...shared, ...options, ...tests])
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
