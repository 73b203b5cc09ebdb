import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { watchDownloads } from './downloads.ts'
import { type Connection, Session } from './protocol.ts'

/** A browser that loads what the test says, into a folder of its own. */
async function watchBrowser(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'downloads-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const crash = Promise.withResolvers<void>()
  const connection = { send: async () => ({}), ended: crash.promise }
  const browser = new Session(connection as unknown as Connection, '')
  const running: number[] = []
  const failed: string[] = []
  const allEnded = Promise.withResolvers<void>()
  const loading = join(folder, 'loading')
  await watchDownloads(browser, loading, {
    chooseDownloadPath: async (name) => join(folder, name),
    onDownloadFailed: (name) => failed.push(name),
    onDownloadsRunning(count) {
      running.push(count)
      if (count === 0) allEnded.resolve()
    },
  })
  return {
    folder,
    running,
    failed,
    allEnded: allEnded.promise,
    crash: crash.resolve,
    begin: (guid: string) =>
      browser.receive('Browser.downloadWillBegin', { guid, suggestedFilename: 'a.pdf' }),
    complete(guid: string) {
      // The file must be there before the event, which sets off its move. Its guid as content
      // shows later which download ended up under which name.
      writeFileSync(join(loading, guid), guid)
      browser.receive('Browser.downloadProgress', { guid, state: 'completed' })
    },
  }
}

test('a download of the same name as one that is still coming replaces no file', async (t) => {
  const { folder, running, failed, allEnded, begin, complete } = await watchBrowser(t)
  writeFileSync(join(folder, 'a (2).pdf'), 'older')
  for (const guid of ['first', 'second']) begin(guid)
  // Both end before either path is chosen, as nothing is awaited between these loops.
  for (const guid of ['first', 'second']) complete(guid)
  await allEnded
  const contents = ['a.pdf', 'a (2).pdf', 'a (3).pdf'].map((name) =>
    readFileSync(join(folder, name), 'utf8'),
  )
  // The second finds a.pdf awaited and "a (2).pdf" on disk, so it takes number 3.
  assert.deepEqual(contents, ['first', 'older', 'second'])
  assert.deepEqual([running, failed], [[1, 2, 1, 0], []])
})

test('the person is told of a download that went with its browser', async (t) => {
  const { failed, allEnded, begin, crash } = await watchBrowser(t)
  begin('first')
  crash()
  await allEnded
  assert.deepEqual(failed, ['a.pdf'])
})
