/**
 * The pinned build of the server program. It comes with the application: `scripts/packServer.ts`
 * fills its folder from the archive of the release, and nothing is downloaded while it runs.
 */

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isPackaged } from '../../../platform/packaged.ts'
import { APP_FOLDER } from '../../appFolder.ts'
import { testSetting } from '../../testSetting.ts'
import { LOCAL_RUNTIME_TAG } from '../localRuntime.ts'
import type { InstalledModel } from './modelsFolder.ts'

/**
 * A plain string is a file that keeps its name. A pair is stored under `to`, so
 * libllama.0.6.0.dylib from the archive is looked for as libllama.0.dylib in the folder.
 */
type KeptFile = string | { from: string; to: string }

export type PinnedServerBuild = {
  asset: string
  bytes: number
  /** Of the archive as published. Without one, whoever downloaded the archive has to tell it. */
  sha256: string | null
  /** The folder inside the archive. */
  root: string
  binary: string
  files: readonly KeptFile[]
}

/**
 * Each name stands for one ggml-cpu library in both the Windows and the Linux list. As
 * resolveCommand wants every listed file, a name added here must exist in both archives.
 */
const PROCESSORS = [
  'alderlake',
  'cannonlake',
  'cascadelake',
  'cooperlake',
  'haswell',
  'icelake',
  'ivybridge',
  'piledriver',
  'sandybridge',
  'sapphirerapids',
  'skylakex',
  'sse42',
  'x64',
  'zen4',
]

/** macOS programs ask for a library by the first number of its version. */
const shortened = (name: string, version: string): KeptFile => ({
  from: `lib${name}.${version}.dylib`,
  to: `lib${name}.0.dylib`,
})
/**
 * The two groups carry different version numbers, and the backends belong to the second:
 * ggml-metal gives libggml-metal.0.26.0.dylib, kept as libggml-metal.0.dylib.
 */
const macLibraries = (backends: readonly string[]) => [
  'llama-server',
  'libllama-server-impl.dylib',
  ...['llama-common', 'llama', 'mtmd'].map((name) => shortened(name, '0.6.0')),
  ...['ggml', 'ggml-base', 'ggml-cpu', ...backends].map((name) => shortened(name, '0.26.0')),
  'LICENSE',
]
/**
 * Here the version follows the suffix: ggml with 0.26.0 gives libggml.so.0.26.0, kept as
 * libggml.so.0.
 */
const linuxLibrary = (name: string, version: string): KeptFile => ({
  from: `lib${name}.so.${version}`,
  to: `lib${name}.so.0`,
})

/**
 * What the tar.gz builds have in common. The Windows archive has no folder inside and another
 * program name, so its entry spells these fields out.
 */
const unpacked = { sha256: null, root: `llama-${LOCAL_RUNTIME_TAG}/`, binary: 'llama-server' }

/**
 * The keys must have the form that platformKey gives, such as darwin-arm64. For a platform without
 * an entry, such as linux-arm64, resolveCommand returns null.
 */
const PLATFORMS = new Map<string, PinnedServerBuild>([
  [
    'win32-x64',
    {
      asset: `llama-${LOCAL_RUNTIME_TAG}-bin-win-cpu-x64.zip`,
      bytes: 19_398_918,
      sha256: null,
      root: '',
      binary: 'llama-server.exe',
      files: [
        'llama-server.exe',
        'llama-server-impl.dll',
        'llama-common.dll',
        'llama.dll',
        'mtmd.dll',
        'ggml.dll',
        'ggml-base.dll',
        ...PROCESSORS.map((name) => `ggml-cpu-${name}.dll`),
        'libomp.dll',
        'LICENSE-LLVM-OpenMP',
      ],
    },
  ],
  [
    'darwin-arm64',
    {
      ...unpacked,
      asset: `llama-${LOCAL_RUNTIME_TAG}-bin-macos-arm64.tar.gz`,
      bytes: 11_971_406,
      files: macLibraries(['ggml-blas', 'ggml-metal', 'ggml-rpc']),
    },
  ],
  [
    'darwin-x64',
    {
      ...unpacked,
      asset: `llama-${LOCAL_RUNTIME_TAG}-bin-macos-x64.tar.gz`,
      bytes: 11_487_431,
      files: macLibraries(['ggml-blas', 'ggml-rpc']),
    },
  ],
  [
    'linux-x64',
    {
      ...unpacked,
      asset: `llama-${LOCAL_RUNTIME_TAG}-bin-ubuntu-x64.tar.gz`,
      bytes: 17_693_462,
      files: [
        'llama-server',
        'libllama-server-impl.so',
        ...['llama-common', 'llama', 'mtmd'].map((name) => linuxLibrary(name, '0.6.0')),
        ...['ggml', 'ggml-base'].map((name) => linuxLibrary(name, '0.26.0')),
        ...PROCESSORS.map((name) => `libggml-cpu-${name}.so`),
        'LICENSE',
      ],
    },
  ],
])

/** None is pinned yet; on macOS the one build serves both. */
const GPU_PLATFORMS = new Map<string, PinnedServerBuild>()

function platformKey(): string {
  return `${process.platform}-${process.arch}`
}

/** The platform that an archive is for, and what is in it. */
export function buildOfArchive(name: string): [platform: string, PinnedServerBuild] {
  // The whole name has to match, and it contains the release tag, so an archive of another release
  // ends in the error below.
  const found = [...PLATFORMS].find(([, { asset }]) => asset === name)
  if (found) return found
  const names = [...PLATFORMS.values()].map(({ asset }) => asset)
  throw new Error(`The archives of the release are ${names.join(', ')}.`)
}

type Runtime = InstalledModel['runtime']

export function runtimeDir(runtime: Runtime, key = platformKey()): string {
  // Without a graphics build for this key, a model that asks for graphics gets the ordinary
  // folder.
  const usesGraphics = runtime === 'graphics' && GPU_PLATFORMS.has(key)
  if (isPackaged()) return join(APP_FOLDER, usesGraphics ? 'llama-gpu' : 'llama')
  return join(APP_FOLDER, 'resources', 'llama', usesGraphics ? `${key}-gpu` : key)
}

export type ServerCommand = { command: string; args: string[]; exePath: string }

/** Null when the build isn't there, or not whole. */
export function resolveCommand(runtime: Runtime = 'processor'): ServerCommand | null {
  // With a test script set, the pinned build isn't looked at: a script that doesn't exist gives
  // null. The script runs under the current executable, so exePath names that executable, which is
  // what the system reports for the process.
  const script = testSetting('BRINDLEWICK_TEST_LOCAL_RUNTIME')
  if (script) {
    const program = process.execPath
    return existsSync(script) ? { command: program, args: [script], exePath: program } : null
  }
  const key = platformKey()
  // This falls back by the same rule as runtimeDir. If the two differed, the files of one build
  // would be looked for in the folder of the other.
  const build = (runtime === 'graphics' && GPU_PLATFORMS.get(key)) || PLATFORMS.get(key)
  if (!build) return null
  const folder = runtimeDir(runtime)
  // Looks for the names after renaming, and checks presence, not content. One absent library is
  // enough to refuse the build.
  const isWhole = build.files.every((file) => existsSync(join(folder, keptName(file))))
  const program = join(folder, build.binary)
  return isWhole ? { command: program, args: [], exePath: program } : null
}

export function keptName(file: KeptFile): string {
  return typeof file === 'string' ? file : file.to
}

type ServerSetup = { port: number; threads: number }

/**
 * The server listens on the loopback address alone, so other computers can't reach it. One slot
 * (-np 1) gives the whole context size to a single request at a time.
 */
export function llamaServerArgs(model: InstalledModel, { port, threads }: ServerSetup): string[] {
  return [
    ...['-m', model.path, '--host', '127.0.0.1', '--port', String(port)],
    ...['-c', String(model.contextSize), '-t', String(threads), '-np', '1'],
    ...['--cache-ram', '0', '--no-webui', '--offline'],
    ...model.serverArgs,
  ]
}

/** The person's own settings for the same program must not reach ours. */
export function llamaServerEnv(base: NodeJS.ProcessEnv, token: string): NodeJS.ProcessEnv {
  // The case is ignored because Windows does so for environment names. The token is added after
  // the filter, so an inherited LLAMA_API_KEY can't replace it, and it doesn't show in the
  // program's arguments.
  const kept = Object.entries(base).filter(([name]) => !/^llama_/i.test(name))
  return { ...Object.fromEntries(kept), LLAMA_API_KEY: token }
}
