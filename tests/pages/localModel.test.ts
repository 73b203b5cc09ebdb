import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { type TestContext, test } from 'node:test'
import { fileURLToPath } from 'node:url'
import type { AiAssistReply } from '../../src/shared/ai/assistEvents.ts'
import type { AiStatus } from '../../src/shared/ai/status.ts'
import { openApp } from '../support/app.ts'
import { startFileServer } from '../support/fileServer.ts'

const HARDWARE = {
  logicalProcessors: 8,
  physicalCores: 8,
  totalMemoryGb: 32,
  freeMemoryGb: 16,
  freeDiskGb: 100,
}

test('a model is chosen, downloaded in two goes, used and removed', async (t) => {
  const server = await startModelFiles(t)
  const { page, backEnd } = await openApp(t, {
    env: {
      BRINDLEWICK_TEST_HARDWARE: JSON.stringify(HARDWARE),
      BRINDLEWICK_TEST_LOCAL_MODEL_CATALOG_URL: `${server.url}/catalog.json`,
      BRINDLEWICK_TEST_LOCAL_RUNTIME: fileURLToPath(
        new URL('../support/localServer.ts', import.meta.url),
      ),
    },
  })
  // The screen doesn't wait for a catalogue that comes slowly.
  const offers = () => backEnd.request<AiStatus>('renderer', 'GET', '/ai/status?models=1')
  while ((await offers()).body.local.available?.length !== 2);

  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const dialog = page.getByRole('alertdialog')
  await button('Settings').click()
  await button('AI & connected apps').click()

  // It wants more than this computer has.
  await button('Download Large model').click()
  await dialog.getByText("We don't recommend this model on this computer.").waitFor()
  await dialog.getByRole('button', { name: 'Cancel' }).click()
  await dialog.waitFor({ state: 'detached' })

  server.faults.push({ stallsAfter: 5 })
  await button('Download Small model').click()
  await dialog.getByText('Small model is shared under the Free license.').waitFor()
  await dialog.getByRole('button', { name: 'Accept and download' }).click()
  await dialog.waitFor({ state: 'detached' })
  await page.locator('[role=progressbar][aria-valuenow="36"]').waitFor()
  await button('Cancel').click()
  await button('Resume').waitFor()
  server.faults.length = 0
  await button('Resume').click()
  await page.getByText('AI assist uses the local model.', { exact: true }).waitFor()

  const { body } = await backEnd.request<AiAssistReply>('renderer', 'POST', '/ai/assist', {
    target: 'block',
    text: 'a text',
  })
  assert.partialDeepStrictEqual(body, { text: 'A better text.', provider: 'local', model: 'small' })

  await button('Remove').click()
  await dialog.getByText("AI assist won't work until you download the model again").waitFor()
  await dialog.getByRole('button', { name: 'Remove' }).click()
  await page.getByText('Not downloaded').waitFor()
  assert.ok(await button('Download Small model').isEnabled())
})

/** Two models on offer; the small one's file tells the stand-in for the server what to answer. */
async function startModelFiles(t: TestContext) {
  const server = await startFileServer()
  t.after(() => server.close())
  const file = Buffer.from('A better text.')
  const models = [
    { name: 'small', displayName: 'Small model', tier: 'standard', default: true, minRamGb: 8 },
    { name: 'large', displayName: 'Large model', tier: 'large', minRamGb: 64 },
  ]
  server.files.set('catalog.json', {
    version: 1,
    models: models.map(({ minRamGb, ...model }) => ({
      ...model,
      manifestUrl: `${server.url}/${model.name}.json`,
      bytes: file.length,
      requirements: { default: { minRamGb } },
    })),
  })
  server.files.set('small.bin', file)
  server.files.set('small.json', {
    name: 'small',
    version: 1,
    file: 'small.bin',
    bytes: file.length,
    sha256: createHash('sha256').update(file).digest('hex'),
    licence: 'Free',
    licenceUrl: 'https://models.example/licence',
    minRamGb: 8,
    contextSize: 8192,
    displayName: 'Small model',
    sourceUrl: 'https://models.example/small',
  })
  return server
}
