import { test } from 'node:test'
import { openApp } from '../support/app.ts'
import { goTo, goToSearch, reaches } from '../support/keyboard.ts'

test('who sees nothing of it hears what the keys have done', async (t) => {
  const { page } = await openApp(t, {
    page: { permissions: ['clipboard-read', 'clipboard-write'] },
    async prepare({ request }) {
      for (const name of ['Careful reader', 'Editor']) {
        const block = { name, type: 'Role', content: 'Some words.', tags: [] }
        await request('renderer', 'POST', '/blocks', block)
      }
    },
  })
  const { keyboard } = page
  const says = (text: string) =>
    page.locator('[role=status][aria-live]').getByText(text, { exact: true }).waitFor()
  await page.getByRole('combobox', { name: 'Search' }).waitFor()

  await keyboard.press('Control+2')
  await page.getByRole('heading', { name: 'Build', level: 1 }).waitFor()
  await goToSearch(page)
  await keyboard.press('ArrowDown')
  await reaches(page, 'Careful reader')
  await keyboard.press('Enter')
  await says('Careful reader added')
  await keyboard.press('ArrowDown')
  await keyboard.press('Enter')
  await says('Editor added')
  await goTo(page, 'Move block down')
  await keyboard.press('Enter')
  await says('2 of 2')
  await goTo(page, 'Remove block from canvas')
  await keyboard.press('Enter')
  await says('Removed')
  await keyboard.press('Control+z')
  await says('Careful reader added')

  await keyboard.press('Control+1')
  await page.getByRole('button', { name: 'Discard' }).click()
  // Until then, the keys still go to Build, which has such a row, too.
  await page.getByRole('heading', { name: 'Blocks', level: 1 }).waitFor()
  await goToSearch(page)
  await keyboard.press('ArrowDown')
  await reaches(page, 'Careful reader')
  await keyboard.press('Enter')
  await page.getByRole('heading', { name: 'Careful reader', level: 2 }).waitFor()
  await keyboard.press('Control+Shift+c')
  await says('Copied')

  await keyboard.press('Delete')
  await page.getByRole('alertdialog').waitFor() // the sidebar has such a button, too
  await goTo(page, 'Archive')
  await keyboard.press('Enter')
  await says('Archived')
})
