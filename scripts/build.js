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

export const dist = join(root, 'dist')

export const INTERFACE_SOURCES = [
  'src/ui',
  'src/shared',
  'src/bridge',
  'content/guides',
  'vite.config.ts',
  'package-lock.json',
]

/** Builds the interface when its sources have changed; gives the folder of the build. */
export function buildInterface() {
  return buildFolder('ui', INTERFACE_SOURCES, async (folder) => {
    console.log('Building the interface…')
    await vite(folder)
  })
}

/**
 * Builds the program for AI apps when its sources have changed: `mcp/server.js`, which they
 * start, and the bundle that Claude Desktop installs.
 */
export async function buildAgentProgram() {
  const folder = join(root, 'mcp')
  const sources = ['src/mcp', 'src/shared', 'vite.mcp.config.ts', 'package.json']
  await buildWhenChanged(
    'mcp',
    sources,
    () => folder,
    async () => {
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
    },
  )
}

/**
 * Each build of a kind has a folder of its own, and `dist/KIND.built` names the latest: nobody ever
 * finds half of one. Gives the folder.
 *
 * @param {string} kind
 * @param {string[]} sources
 * @param {(folder: string) => Promise<unknown>} build
 */
export function buildFolder(kind, sources, build) {
  const folderOf = (name) => join(dist, name)
  return buildWhenChanged(kind, sources, folderOf, async (name) => {
    await build(folderOf(name))
    // The former build stays as well: a start may just be reading it.
    removeBuildsExcept(kind, [name, latestName(kind)])
  })
}

/**
 * Builds when the sources have changed, or when nothing is in the build's place; gives the place.
 *
 * @param {string} kind
 * @param {string[]} sources
 * @param {(name: string) => string} placeOf
 * @param {(name: string) => Promise<unknown>} build
 */
export async function buildWhenChanged(kind, sources, placeOf, build) {
  const nameOfSources = () => `${kind}-${digestOf(sources)}`
  const isBuilt = () =>
    latestName(kind) === nameOfSources() && existsSync(placeOf(latestName(kind)))
  await unlessDone(isBuilt, async () => {
    // Named before it is built: a source that is saved meanwhile asks for another build.
    const name = nameOfSources()
    await build(name)
    writeFileSync(`${stampOf(kind)}.new`, name)
    renameSync(`${stampOf(kind)}.new`, stampOf(kind))
  })
  return placeOf(latestName(kind))
}

function stampOf(kind) {
  return join(dist, `${kind}.built`)
}

function latestName(kind) {
  return textOf(stampOf(kind))
}

/**
 * @param {string} folder
 * @param {string[]} options
 */
export function vite(folder, options = []) {
  const program = join(root, 'node_modules/vite/bin/vite.js')
  // Builds take turns already.
  const always = ['--logLevel', 'warn', '--outDir', folder, '--emptyOutDir', '--bypass-lock']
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

function removeBuildsExcept(kind, names) {
  for (const name of readdirSync(dist)) {
    if (!name.startsWith(`${kind}-`) || names.includes(name)) continue
    rmSync(join(dist, name), { recursive: true, force: true })
  }
}

/** Empty when there is no such file. */
function textOf(path) {
  return existsSync(path) ? readFileSync(path, 'utf8') : ''
}
