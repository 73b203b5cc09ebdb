/*
 * Checks the rules for local models with made-up computers, a temporary models folder and a small
 * file server in place of the real one. The tables hold one case a row, and the loop below each
 * turns its rows into separate tests. Catalogue tests go through openCatalog, which starts a
 * server of their own, so a test can put files on it or take them away without touching the
 * others. Time is passed in as a function or written onto the files, so no test has to wait.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { type FileServer, startFileServer } from '../../../../tests/support/fileServer.ts'
import { checkHardware, coresIn, describeHardware, type HardwareInfo } from './hardware.ts'
import { MODEL_MESSAGES } from './localModelError.ts'
import { ModelCatalog } from './ModelCatalog.ts'
import type { ModelCatalogEntry } from './manifests.ts'
import { checkContextSize, checkServerArgs } from './modelSettings.ts'
import { cleanUpModelsFolder, findInstalledModel, modelsDir } from './modelsFolder.ts'
import { llamaServerEnv } from './release.ts'

const GB = 2 ** 30
/**
 * By default this computer has enough processors, cores and disk space, so a test changes only the
 * figure that it is about.
 */
const computer = (memoryGb: number, more: Partial<HardwareInfo> = {}): HardwareInfo => ({
  logicalProcessors: 8,
  physicalCores: 4,
  totalMemoryBytes: memoryGb * GB,
  freeMemoryBytes: 4 * GB,
  freeDiskBytes: 100e9,
  ...more,
})

// The sizes are chosen to sit at the limits. A model of 2e9 bytes needs 4e9 free, and exactly 4e9
// is refused. A model that wants 16 GB accepts 15.2, as the limit is 15, but not 14.9. 6.9 GB is
// too little although the message rounds it to 7.
for (const [what, info, minRamGb, bytes, verdict, message] of [
  ['enough of everything', computer(16), 8, 2e9, 'ready', undefined],
  [
    'too few cores',
    computer(16, { logicalProcessors: 3 }),
    8,
    1,
    'unavailable',
    /3 processor cores and 16 GB/,
  ],
  [
    'too little memory',
    computer(6.9),
    8,
    1,
    'unavailable',
    /7 GB of memory\. The local model needs/,
  ],
  [
    'exactly the room that is needed',
    computer(16, { freeDiskBytes: 4e9 }),
    8,
    2e9,
    'unavailable',
    /needs 4\.0 GB free, and 4\.0 GB is free/,
  ],
  [
    'free space is rounded down',
    computer(16, { freeDiskBytes: 3_456_789_012 }),
    8,
    2e9,
    'unavailable',
    /and 3\.4 GB/,
  ],
  ['a little less than the model wants', computer(15.2), 16, 1, 'ready', undefined],
  [
    'clearly less',
    computer(14.9),
    16,
    1,
    'below',
    'This computer has 15 GB of memory. M needs 16 GB.',
  ],
  ['half gigabytes', computer(7.2), 9.5, 1, 'below', /M needs 9\.5 GB\.$/],
] as const) {
  test(`a computer with ${what}`, () => {
    // The short name 'M' shows which messages name the model: the general minimum speaks of "the
    // local model" instead.
    const check = checkHardware(info, { minRamGb }, { displayName: 'M', bytes })
    assert.equal(check.verdict, verdict)
    if (typeof message === 'string') assert.equal(check.message, message)
    else if (message) assert.match(check.message ?? '', message)
    else assert.equal(check.message, undefined)
  })
}

test('a slower computer, and one whose memory is full, are told so', () => {
  // 8 GB is below the comfortable 15, which gives the slower note, and 1 GB free is below 2, which
  // gives the memory note. Neither makes the computer unfit.
  const busy = describeHardware(computer(8, { freeMemoryBytes: GB }))
  assert.deepEqual([busy.ok, Boolean(busy.note), Boolean(busy.lowMemoryNote)], [true, true, true])
  // Both packages have a core 0, and the second lists it twice. The pairs 0:0 and 1:0 remain, so
  // the count is 2.
  const twoPackages = 'physical id : 0\ncore id : 0\n\nphysical id : 1\ncore id : 0\ncore id : 0\n'
  assert.equal(coresIn(twoPackages), 2)
})

// '1e3' is a number to JavaScript but not to the stricter pattern, and '[]' is valid JSON without
// being an object. A null problem means that the list comes back with the same content.
for (const [args, problem] of [
  [['--temp', '0.7', '--reasoning', 'off', '--chat-template-kwargs', '{"a":1}'], null],
  [['--temp', '1e3'], 'serverArgs: --temp needs a number.'],
  [['--port', '1'], 'serverArgs: --port is not an allowed option.'],
  [['--temp', '1', '--temp', '2'], 'serverArgs: --temp is given more than once.'],
  [['--chat-template-kwargs', '[]'], 'serverArgs: --chat-template-kwargs needs a JSON object.'],
  [['--temp'], 'serverArgs must be option and value pairs.'],
] as const) {
  test(`what a model asks of its server: ${args.join(' ')}`, () => {
    if (problem) assert.throws(() => checkServerArgs([...args]), { message: problem })
    else assert.deepEqual(checkServerArgs([...args]), [...args])
    // One more than the largest context size that is allowed.
    assert.throws(() => checkContextSize(131_073))
  })
}

test('the model that was installed last counts; leftovers go, a younger download stays', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const models = modelsDir(folder)
  mkdirSync(models)
  // The time is set by hand, in seconds, because age decides both which model counts and which
  // leftovers go.
  const write = (name: string, text: string, at: number) => {
    writeFileSync(join(models, name), text)
    utimesSync(join(models, name), at, at)
  }
  // Versions 2 and 3 have the same time, so the higher version has to win. The tool level 'medium'
  // is not a known one and is expected to be read as 'small'.
  for (const version of [2, 3]) {
    write(`m-${version}.gguf`, 'x', 100)
    write(`m-${version}.json`, '{"toolLevel":"medium"}', 100)
  }
  // Newer than the installed model, but it can't count without its manifest; the next one can't
  // because its model file is empty.
  write('m-4.gguf', 'x', 300) // without a manifest
  write('m-5.gguf', '', 300)
  write('m-5.json', '{}', 300)
  // Newer than the installed version 3, so it may be a download to carry on with. The next part is
  // older and has to go.
  write('m-6.part1', 'x', 200)
  write('m-1.part', 'x', 50)
  // As old as the part that goes, but it isn't a model's file, so tidying must leave it.
  write('notes.txt', 'x', 50)
  const installed = findInstalledModel(folder)
  assert.deepEqual([installed?.version, installed?.toolLevel], [3, 'small'])
  await cleanUpModelsFolder(folder)
  assert.deepEqual(readdirSync(models).sort(), ['m-3.gguf', 'm-3.json', 'm-6.part1', 'notes.txt'])
})

/**
 * A valid entry apart from its manifest address, which entryOf adds once the server and its port
 * are known.
 */
const ENTRY = {
  name: 'big',
  displayName: 'Big',
  tier: 'large',
  default: true,
  bytes: 5,
  requirements: { default: { minRamGb: 16 } },
}

// Each row changes one field of a valid entry, so the refusal can only come from that change. The
// schema would simply drop the unknown notes; it is the amount of text that has to be refused.
for (const [what, change] of [
  ['no default model', { default: false }],
  ['a name that leaves the folder', { name: 'a..b' }],
  ['another server', { manifestUrl: 'https://elsewhere.example/m.json' }],
  ['a written port', { manifestUrl: 'https://models.brindlewick.example:443/m.json' }],
  ['half a byte', { bytes: 2.5 }],
  ['more text than any list has', { notes: 'x'.repeat(2 ** 20) }],
] as const) {
  test(`a catalogue with ${what} is refused whole, and the built-in model stays on offer`, async (t) => {
    const { server, catalog } = await openCatalog(t)
    server.files.set('catalog.json', { version: 1, models: [{ ...entryOf(server), ...change }] })
    assert.deepEqual(
      (await catalog.view()).models.map(({ name }) => name),
      ['built-in'],
    )
    assert.equal((await catalog.resolve()).name, 'built-in')
    // Asking by name must tell of the bad catalogue, and not claim that the model isn't on offer.
    await assert.rejects(catalog.resolve('big'), { message: MODEL_MESSAGES.badManifest })
  })
}

test('a catalogue is read once for a while; a failed read keeps the last', async (t) => {
  let now = 0
  const { server, catalog } = await openCatalog(t, () => now)
  server.files.set('catalog.json', { version: 1, models: [entryOf(server)] })
  assert.deepEqual(
    [(await catalog.view()).fromCatalog, (await catalog.resolve()).name],
    [true, 'big'],
  )
  await assert.rejects(catalog.resolve('small'), {
    status: 404,
    message: MODEL_MESSAGES.notOffered,
  })
  server.files.delete('catalog.json')
  // The file is gone and the clock ten minutes further, yet the default must still be 'big' from
  // the earlier read, not the built-in model.
  now += 10 * 60_000
  assert.equal((await catalog.resolve()).name, 'big')
})

test('a catalogue of the real server offers nothing from this computer', async (t) => {
  const { server, catalog } = await openCatalog(t, undefined, false)
  server.files.set('catalog.json', { version: 1, models: [entryOf(server)] })
  // The entry is the same valid one as before; only the ban on loopback addresses differs, and it
  // refuses the list.
  assert.equal((await catalog.view()).fromCatalog, false)
})

test('the person’s own settings for the server program don’t reach ours', () => {
  // The lower-case name must be caught as well, and the person's own key gives way to the token.
  const env = { PATH: '/bin', LLAMA_API_KEY: 'other', llama_arg_host: '0.0.0.0' }
  assert.deepEqual(llamaServerEnv(env, 'token'), { PATH: '/bin', LLAMA_API_KEY: 'token' })
})

type Ending = { after(end: () => unknown): void }

/**
 * The server's closing is registered as soon as it runs, so it ends even when the test fails.
 */
async function openCatalog(t: Ending, now = () => 0, allowLoopback = true) {
  const server = await startFileServer()
  t.after(() => server.close())
  const catalog = new ModelCatalog({
    fetch,
    location: () => ({ url: `${server.url}/catalog.json`, allowLoopback }),
    // Has a name of its own, so a test can tell the fallback from an entry of the catalogue.
    fallback: () => ({ ...entryOf(server), name: 'built-in' }) as ModelCatalogEntry,
    now,
  })
  return { server, catalog }
}

const entryOf = (server: FileServer) => ({ ...ENTRY, manifestUrl: `${server.url}/m.json` })
