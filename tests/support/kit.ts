import type { App } from './app.ts'

/** Keeps a new recovery kit, as the dialog asks for it; gives it as it is brought back later. */
export async function saveKit({ page, dialogs }: App) {
  await page.getByRole('button', { name: 'Save kit file…' }).click()
  await page.getByText('Saved', { exact: true }).waitFor()
  const code = (await page.getByRole('dialog').locator('.select-all').innerText()).trim()
  await page.getByLabel(/^To check you wrote it down/).fill(code.slice(-4))
  await page.getByRole('button', { name: 'I’ve saved my kit' }).click()
  const { name, contents } = dialogs.saved.at(-1)!
  return {
    code: code.replace(/\s+/g, ' '),
    file: { name, mimeType: 'application/json', buffer: Buffer.from(contents) },
  }
}

/** Brings a kit where one is asked for. */
export async function bringKit({ page }: App, { code, file }: Awaited<ReturnType<typeof saveKit>>) {
  const chooser = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: 'Choose File' }).click()
  await (await chooser).setFiles(file)
  await page.getByText(file.name).waitFor()
  await page.getByLabel('Its code').fill(code.toLowerCase())
}
