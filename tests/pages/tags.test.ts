/*
 * Narrows the block list by a tag, deletes that tag, and checks both the page and the back end.
 * The deletion ignores upper and lower case and reaches archived blocks.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Block } from '../../src/shared/items.ts'
import { openApp } from '../support/app.ts'

test('a tag is taken off all that carries it, also what is archived, and no longer narrows the lists', async (t) => {
  const { page, backEnd } = await openApp(t, {
    async prepare({ request }) {
      const add = async (name: string, tags: string[]) => {
        const block = { name, type: 'Role', content: 'Text', tags }
        return (await request<Block>('renderer', 'POST', '/blocks', block)).body.id
      }
      await add('Editor', ['mail', 'draft'])
      await add('Reader', [])
      // Archived and written ‘Mail’, this block still counts for the tag ‘mail’.
      await request('renderer', 'POST', `/blocks/${await add('Old', ['Mail'])}/archive`)
    },
  })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await button('Blocks').click()
  await button('mail').click()
  // Reader has no tags, so its absence shows that the list is narrowed, and its return below that
  // it no longer is.
  await button('Reader').waitFor({ state: 'detached' })
  await button('mail').hover()
  await button('Delete tag mail').click()
  const question = page.getByRole('alertdialog', { name: 'Delete tag "mail"?' })
  // The two are Editor and the archived Old.
  await question.getByText('from 2 items (2 blocks, 0 prompts)').waitFor()
  await question.getByRole('button', { name: 'Delete Permanently' }).click()
  await button('Reader').waitFor()
  const tagsLeft = async (archived: boolean) => {
    const path = `/blocks?archived=${archived}`
    const { body } = await backEnd.request<Block[]>('renderer', 'GET', path)
    return body.map(({ name, tags }) => [name, ...tags])
  }
  // Editor keeps its other tag.
  assert.deepEqual((await tagsLeft(false)).sort(), [['Editor', 'draft'], ['Reader']])
  assert.deepEqual(await tagsLeft(true), [['Old']])
})
