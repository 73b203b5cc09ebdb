// Builds what doesn't run from its sources: the interface, and the program for AI apps.

import { createHash } from 'node:crypto'
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { pinnedNode, root, run, unlessDone } from './setup.js'

const dist = join(root, 'dist')

const INTERFACE_SOURCES = [
  'src/ui',
  'src/shared',
  'src/bridge',
  'content/guides',
  'vite.config.ts',
  'package-lock.json',
]

/**
 * Builds the interface when its sources have changed; gives the folder of the build. Each build has
 * a folder of its own, and `dist/ui.built` names the latest: nobody ever finds half of one.
 */
export async function buildInterface() {
  const latest = join(dist, 'ui.built')
  const nameOfSources = () => `ui-${digestOf(INTERFACE_SOURCES)}`
  const isBuilt = () => {
    const name = textOf(latest)
    return name === nameOfSources() && existsSync(join(dist, name))
  }
  await unlessDone(isBuilt, async () => {
    // Named before it is built: a source that is saved meanwhile asks for another build.
    const name = nameOfSources()
    console.log('Building the interface…')
    await vite(join(dist, name), ['--bypass-lock'])
    const former = textOf(latest)
    writeFileSync(`${latest}.new`, name)
    renameSync(`${latest}.new`, latest)
    removeBuildsExcept([name, former])
  })
  return join(dist, textOf(latest))
}

/**
 * Builds the program for AI apps when its sources have changed: `mcp/server.js`, which they
 * start, and the bundle that Claude Desktop installs.
 */
export async function buildAgentProgram() {
  const stamp = join(dist, 'mcp.built')
  const folder = join(root, 'mcp')
  const name = digestOf(['src/mcp', 'src/shared', 'vite.mcp.config.ts', 'package.json'])
  const isBuilt = () => textOf(stamp) === name && existsSync(folder)
  await unlessDone(isBuilt, async () => {
    const parts = join(dist, 'mcp')
    await vite(parts, ['--config', 'vite.mcp.config.ts'])
    const { version } = JSON.parse(textOf(join(root, 'package.json')))
    const manifest = JSON.parse(textOf(join(root, 'src/mcp/manifest.json')))
    writeFileSync(join(parts, 'manifest.json'), JSON.stringify({ ...manifest, version }))
    // Without it, Node would take the program for an older kind of module.
    writeFileSync(join(parts, 'package.json'), '{ "type": "module" }')
    const bundle = join(dist, 'Brindlewick.mcpb')
    const pack = join(root, 'node_modules/@anthropic-ai/mcpb/dist/cli/cli.js')
    const quietly = { stdio: ['ignore', 'ignore', 'inherit'] }
    await run(pinnedNode(), [pack, 'pack', parts, bundle], quietly)
    mkdirSync(folder, { recursive: true })
    // One by one: an AI app may be starting the former program just now.
    for (const file of ['package.json', 'server.js'])
      renameSync(join(parts, file), join(folder, file))
    renameSync(bundle, join(folder, 'Brindlewick.mcpb'))
    writeFileSync(stamp, name)
  })
}

function vite(folder, options) {
  const program = join(root, 'node_modules/vite/bin/vite.js')
  const always = ['--logLevel', 'warn', '--outDir', folder, '--emptyOutDir']
  return run(pinnedNode(), [program, 'build', ...always, ...options])
}

/** Differs as soon as one of the sources is another one, newer or older. */
function digestOf(sources) {
  const digest = createHash('sha256')
  for (const source of sources) addSource(digest, source)
  return digest.digest('hex').slice(0, 16)
}

function addSource(digest, path) {
  const stats = statSync(join(root, path), { throwIfNoEntry: false })
  if (!stats) return // removed a moment ago
  if (stats.isDirectory()) {
    for (const name of readdirSync(join(root, path)).sort()) addSource(digest, `${path}/${name}`)
  } else if (!path.endsWith('.test.ts')) digest.update(`${path} ${stats.size} ${stats.mtimeMs}\n`)
}

/** The former build stays as well: a start may just be reading it. */
function removeBuildsExcept(names) {
  for (const name of readdirSync(dist)) {
    if (!name.startsWith('ui') || name === 'ui.built' || names.includes(name)) continue
    rmSync(join(dist, name), { recursive: true, force: true })
  }
}

/** Empty when there is no such file. */
function textOf(path) {
  return existsSync(path) ? readFileSync(path, 'utf8') : ''
}
