/*
 * Runs ModelDownloader against a local file server and checks both the outcome and the files left
 * in the models folder. Most tests call open for a server, a temporary folder and a downloader,
 * queue faults on the server, start the download, then poll with finished until it settles. Faults
 * are queued before start so that they meet the first requests. One test skips the downloader and
 * drives transferSegments with a fetch of its own. Both server and folder go away through t.after,
 * even when an assertion fails.
 */
import assert from 'node:assert/strict'
import { createHash, randomBytes } from 'node:crypto'
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import {
  type Fault,
  type FileServer,
  startFileServer,
} from '../../../../../tests/support/fileServer.ts'
import { MODEL_MESSAGES } from '../localModelError.ts'
import type { ModelCatalogEntry } from '../manifests.ts'
import { findInstalledModel, modelsDir } from '../modelsFolder.ts'
import { ModelDownloader } from './ModelDownloader.ts'
import { splitRanges } from './plan.ts'
import { transferSegments } from './transfer.ts'

/**
 * Random bytes make a misplaced or missing piece show up in the comparison. The length divides
 * evenly by neither 2, 3 nor 4, so each split in these tests has segments of unequal length: three
 * ranges are 66,668, 66,668 and 66,667 bytes.
 */
const MODEL = randomBytes(200_003)
/**
 * The lower minimum lets this small model be split at all; planTransfer otherwise asks for 64 MiB
 * before it uses ranges.
 */
const RANGES = { rangeMinBytes: 1000, rangeConnections: 3 }
const digest = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex')

const accepted = () => ({ licence: 'L', modelName: 'm', modelVersion: 1, acceptedAt: '' })

type Options = Partial<ConstructorParameters<typeof ModelDownloader>[0]> & { parts?: number }

// The last column is the exact number of requests, and undefined leaves it unchecked. A drop and a
// 503 each cost one request more, so three ranges take 3 + 2 = 5. Two parts with two wrong copies
// take 2 + 2 = 4, which is just within the limit of two bad copies in runSegment.
for (const [what, options, faults, requests] of [
  ['in one stream', {}, [], 1],
  ['in ranges', { plan: RANGES }, [], 3],
  ['in parts of its own', { parts: 4 }, [], 4],
  ['through drops and refusals', { plan: RANGES }, [{ dropAfter: 5000 }, { status: 503 }], 5],
  ['one stream, dropped', {}, [{ dropAfter: 70_000 }], 2],
  // Where the computer itself stands still for a while, it asks more often.
  ['when nothing comes', { stallMs: 300 }, [{ stalls: true }], undefined],
  ['when ranges are ignored', { plan: RANGES }, [null, { ignoresRange: true }], undefined],
  ['with two wrong copies of a part', { parts: 2 }, [{ spoils: true }, null, { spoils: true }], 4],
] as [string, Options, (Fault | null)[], number | undefined][]) {
  test(`a model is fetched ${what}, and is exactly the file`, async (t) => {
    const { downloader, server, folder } = await open(t, options)
    server.faults.push(...faults)
    await downloader.start()
    await finished(downloader)
    assert.equal(downloader.downloadStatus().state, 'ready', downloader.downloadStatus().error)
    assert.ok(readFileSync(findInstalledModel(folder)!.path).equals(MODEL))
    // The exact listing also proves that no segment or other working file stays behind.
    assert.deepEqual(readdirSync(modelsDir(folder)).sort(), ['m-2.gguf', 'm-2.json'])
    if (requests) assert.equal(server.requests.length, requests)
  })
}

// The last column is how many entries stay in the models folder. Six drops of 10 bytes each are
// needed because open gives five retry delays: the sixth fruitless attempt exceeds them and ends
// the download. A wrong byte in a range has no digest of its own to fail, so it can only be found
// in the whole file.
for (const [what, options, faults, message, leaves] of [
  ['a wrong byte', { plan: RANGES }, [{ spoils: true }], MODEL_MESSAGES.damaged, 0],
  ['a server that refuses', {}, [{ status: 403 }], MODEL_MESSAGES.blocked, 1],
  [
    'a line that brings nothing',
    {},
    Array.from({ length: 6 }, () => ({ dropAfter: 10 })),
    MODEL_MESSAGES.interrupted,
    2,
  ],
  [
    'three wrong copies of a part',
    { parts: 2 },
    [{ spoils: true }, null, { spoils: true }, { spoils: true }],
    MODEL_MESSAGES.damaged,
    0,
  ],
] as [string, Options, Fault[], string, number][]) {
  test(`${what} ends in a sentence, and installs nothing`, async (t) => {
    const { downloader, server, folder } = await open(t, options)
    server.faults.push(...faults)
    await downloader.start()
    await finished(downloader)
    const { state, error } = downloader.downloadStatus()
    assert.deepEqual([state, error], ['failed', message])
    assert.equal(findInstalledModel(folder), null)
    assert.equal(readdirSync(modelsDir(folder)).length, leaves)
    // Cancelling after a failure has to bring the state back to idle.
    await downloader.cancel()
    assert.equal(downloader.downloadStatus().state, 'idle')
  })
}

test('what a stopped download brought is used by the next start, after a restart too', async (t) => {
  const { downloader, server, folder, again } = await open(t, { plan: RANGES })
  // Each of the three ranges stands still after 30,000 of its bytes, which gives the 90,000 that
  // the loop below waits for. The stall limit in open is a minute, so the cancel comes first.
  server.faults.push({ stallsAfter: 30_000 }, { stallsAfter: 30_000 }, { stallsAfter: 30_000 })
  await downloader.start()
  while (downloader.downloadStatus().bytes < 90_000) await new Promise(setImmediate)
  await downloader.cancel()
  // A program that ended while it joined the segments leaves this; it only takes room.
  writeFileSync(join(modelsDir(folder), 'm-2.part'), 'x')

  // This is 400,006 − 89,999 = 310,007 bytes: one more than twice the model less the 90,000 bytes
  // already on the disk. The start would be refused if those bytes weren't taken into account.
  const next = again({ freeSpace: async () => 2 * MODEL.length - 89_999 })
  assert.deepEqual([next.downloadStatus().state, next.downloadStatus().bytes], ['idle', 90_000])
  // Emptied so that the check below sees the requests of the second start alone.
  server.requests.length = 0
  await next.start()
  await finished(next)
  assert.equal(next.downloadStatus().state, 'ready')
  // Each range goes on 30,000 bytes after its own start: at 30,000, 96,668 and 163,336. Both lists
  // are in ascending order, as segments side by side may ask in any order.
  assert.deepEqual(
    server.requests.map(({ range }) => Number(/\d+/.exec(range ?? '')?.[0])).sort((a, b) => a - b),
    splitRanges(MODEL.length, 3).map(({ start }) => start + 30_000),
  )
})

test('a file that was changed on the server is fetched anew', async (t) => {
  const { downloader, server, again } = await open(t, {})
  // The first run gets other bytes of the same length, so the size can't give the change away.
  // Were these 30,000 bytes kept in front of the rest of MODEL, the digest would not match.
  server.files.set('model.bin', randomBytes(MODEL.length))
  server.faults.push({ stallsAfter: 30_000 })
  await downloader.start()
  while (downloader.downloadStatus().bytes < 30_000) await new Promise(setImmediate)
  await downloader.cancel()
  server.files.set('model.bin', MODEL)
  // A new tag no longer matches the one sent in If-Range, which asks for the whole file instead of
  // the rest.
  server.etag = '"2"'
  const next = again({})
  await next.start()
  await finished(next)
  assert.equal(next.downloadStatus().state, 'ready')
})

test('licence, room and what the catalogue lists are looked at first', async (t) => {
  const { downloader, server, again } = await open(t, { acceptedLicence: () => null })
  // The catalogue entry says one byte more than the manifest, and the two have to agree.
  const wrong = { ...listedOn(server), bytes: MODEL.length + 1 }
  await assert.rejects(downloader.start(wrong), { message: MODEL_MESSAGES.badManifest })
  // A licence accepted for a model of another name doesn't count for this one.
  const ofAnother = again({ acceptedLicence: () => ({ ...accepted(), modelName: 'other' }) })
  for (const each of [downloader, ofAnother]) {
    await assert.rejects(each.start(), { status: 409, message: MODEL_MESSAGES.licenceNeeded })
  }
  // Exactly twice the model is still too little when nothing is on the disk yet. These 400,006
  // bytes read as 0.0 GB in the message.
  const full = again({ freeSpace: async () => 2 * MODEL.length })
  await assert.rejects(full.start(), { status: 507, message: /needs 0\.1 GB free, and 0\.0 GB/ })
})

for (const [what, change] of [
  ['an option that no model may give its server', { serverArgs: ['--port', '1'] }],
  ['parts that aren’t the whole', { parts: [{ file: 'a', bytes: 1, sha256: digest(MODEL) }] }],
] as const) {
  test(`a manifest with ${what} is refused before anything is fetched`, async (t) => {
    const { downloader, server } = await open(t, {})
    // The change is laid over a valid manifest, so it alone can be the reason for the refusal.
    server.files.set('manifest.json', { ...server.files.get('manifest.json'), ...change })
    await assert.rejects(downloader.start(), { message: MODEL_MESSAGES.badManifest })
  })
}

test('a line that drops again and again is good enough while it brings something', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-'))
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  // One piece is exactly the progress that runSegment counts as meaningful, so each attempt sets
  // its count of fruitless ones back to 0. The file takes three attempts: from byte 0, from
  // 1,048,576 and from 2,097,152.
  const piece = Buffer.alloc(1024 * 1024)
  const length = 3 * piece.length
  const sendPiece: typeof fetch = async (_url, init) => {
    // Without a Range header this is the number 0, otherwise a string of digits, so the strict
    // comparison below gives 200 to the first request and 206 to the later ones.
    const [from = 0] = /\d+/.exec(new Headers(init?.headers).get('range') ?? '') ?? []
    const headers = { 'Content-Range': `bytes ${from}-${length - 1}/${length}` }
    return new Response(piece, { status: from === 0 ? 200 : 206, headers })
  }
  const segment = { index: 0, fileName: 'm', url: 'x', length, start: 0, ranged: false }
  // With no retry delays, a single fruitless attempt would end the transfer.
  const deps = {
    fetch: sendPiece,
    folder,
    stallMs: 60_000,
    retryDelaysMs: [],
    etagOf: () => undefined,
    keepEtag: async () => {},
    onBytes() {},
  }
  await transferSegments([segment], deps, new AbortController().signal)
  assert.equal(statSync(join(folder, 'm')).size, length)
})

test('a model that can’t take its place leaves its pieces, and no second copy of them', async (t) => {
  const { downloader, folder } = await open(t, { plan: RANGES })
  // A folder under the model's final name keeps the finished file from being put there.
  mkdirSync(join(modelsDir(folder), 'm-2.gguf'))
  await downloader.start()
  await finished(downloader)
  assert.equal(downloader.downloadStatus().error, MODEL_MESSAGES.couldNotSave)
  // The pattern would also match the joined file, m-2.part, so its absence from the list is
  // checked too.
  const parts = readdirSync(modelsDir(folder)).filter((file) => /\.part\d*$/.test(file))
  assert.deepEqual(parts.sort(), ['m-2.part1', 'm-2.part2', 'm-2.part3'])
})

test('one model is fetched at a time, and only once', async (t) => {
  const { downloader, server } = await open(t, {})
  const listed = listedOn(server)
  // Neither start is awaited here, so the second and the one for another model arrive while the
  // first is under way. The same model joins it, and another one is refused.
  const starts = [downloader.start(listed), downloader.start(listed)]
  await assert.rejects(downloader.start({ ...listed, name: 'other' }), {
    status: 409,
    message: MODEL_MESSAGES.otherModelDownloading,
  })
  await Promise.all(starts)
  await finished(downloader)
  assert.equal(server.requests.length, 1)
})

test('a new version takes the place of the old one, whose server lets go first', async (t) => {
  let released = 0
  const { downloader, folder } = await open(t, { releaseModel: () => void released++ })
  writeFileSync(join(modelsDir(folder), 'm-1.gguf'), 'old')
  writeFileSync(join(modelsDir(folder), 'm-1.json'), '{}')
  // One that can't be used doesn't count as installed.
  writeFileSync(join(modelsDir(folder), 'm-2.gguf'), 'damaged')
  // The empty manifest makes version 2 unusable, so its file must be replaced and not taken for a
  // finished installation.
  writeFileSync(join(modelsDir(folder), 'm-2.json'), '')
  await downloader.start()
  await finished(downloader)
  assert.equal(released, 1)
  assert.deepEqual(readdirSync(modelsDir(folder)).sort(), ['m-2.gguf', 'm-2.json'])
  assert.ok(readFileSync(join(modelsDir(folder), 'm-2.gguf')).equals(MODEL))
  await downloader.remove()
  assert.deepEqual(readdirSync(modelsDir(folder)), [])
})

/**
 * Takes parts out of the options, since it shapes what the server offers and is nothing the
 * downloader knows. Options given to make later win over those of the test. The again function
 * sets the licence and delays anew, so a test that opened with a refused licence can still go on
 * with an accepted one.
 */
async function open(t: TestContext, { parts = 0, ...options }: Options) {
  const server = await startFileServer()
  t.after(() => server.close())
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-'))
  mkdirSync(modelsDir(folder))
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  serveModel(server, parts)
  const make = (more: Options) =>
    new ModelDownloader({
      dataFolder: folder,
      fetch,
      defaultManifestUrl: () => `${server.url}/manifest.json`,
      acceptedLicence: accepted,
      stallMs: 60_000,
      retryDelaysMs: [1, 1, 1, 1, 1],
      ...options,
      ...more,
    })
  // After a restart, with everything accepted.
  const again = (more: Options) =>
    make({ retryDelaysMs: [1, 1, 1, 1, 1], acceptedLicence: accepted, ...more })
  return { downloader: make({}), server, folder, again }
}

function serveModel(server: FileServer, parts: number) {
  server.files.set('model.bin', MODEL)
  // At least one piece is made even without parts, but the manifest lists pieces only when parts
  // were asked for. Their digests are in upper case while hashFile gives lower case, so the
  // downloads in parts also prove that case makes no difference.
  const pieces = splitRanges(MODEL.length, parts || 1).map(({ start, length }, at) => {
    const bytes = MODEL.subarray(start, start + length)
    server.files.set(`part${at}`, bytes)
    return { file: `part${at}`, bytes: length, sha256: digest(bytes).toUpperCase() }
  })
  server.files.set('manifest.json', {
    name: 'm',
    version: 2,
    file: 'model.bin',
    bytes: MODEL.length,
    sha256: digest(MODEL),
    licence: 'L',
    licenceUrl: 'https://x.example/l',
    minRamGb: 8,
    contextSize: 4096,
    displayName: 'M',
    sourceUrl: 'https://x.example/m',
    ...(parts > 0 && { parts: pieces }),
  })
}

const listedOn = ({ url }: FileServer): ModelCatalogEntry => ({
  name: 'm',
  displayName: 'M',
  tier: 'standard',
  manifestUrl: `${url}/manifest.json`,
  bytes: MODEL.length,
  requirements: { default: { minRamGb: 8 } },
})

/**
 * Polls with setImmediate, which lets network and disk work go on between two looks. Any state but
 * downloading and verifying ends the wait, failure included, so callers check the state
 * themselves.
 */
async function finished(downloader: ModelDownloader) {
  for (;;) {
    const { state } = downloader.downloadStatus()
    if (state !== 'downloading' && state !== 'verifying') return
    await new Promise(setImmediate)
  }
}
