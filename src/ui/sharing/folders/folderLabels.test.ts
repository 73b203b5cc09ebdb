/*
 * Pins down how paths and library names become the labels, folder names and ordered steps that the
 * dialogs show.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { folderLabel, keepLocalSteps, libraryFolderName, providerOf } from './folderLabels.ts'

test('the cloud storage is told from the path, on every system', () => {
  // The path with both “OneDrive” and “dropbox” fixes the order of the tests: OneDrive is looked
  // for first.
  for (const [path, provider] of [
    ['C:\\Users\\Mara\\OneDrive - Harbour\\Team', 'onedrive'],
    ['/Users/mara/Library/CloudStorage/GoogleDrive-m@x.org/My Drive/Team', 'google-drive'],
    ['G:\\My Drive\\Team', 'google-drive'],
    ['/home/mara/Dropbox/Team', 'dropbox'],
    ['/x/OneDrive/dropbox/Team', 'onedrive'],
    ['\\\\server\\share\\Team', 'other'],
  ] as const) {
    assert.equal(providerOf(path), provider, path)
  }
  // The backslash at the end leaves an empty part, which must not count as the folder's name.
  assert.equal(folderLabel('C:\\OneDrive\\Team prompts\\'), 'Team prompts, in OneDrive')
  assert.equal(
    folderLabel('/home/mara/Drive/Brindlewick - Letters'),
    'Brindlewick - Letters, in Drive',
  )
  assert.equal(folderLabel('/Team'), 'Team')
})

test('a library’s folder has a name that every system takes', () => {
  assert.equal(libraryFolderName('  Sales: north/south.. '), 'Brindlewick - Sales northsouth')
  // Nothing is left of “???” after cleaning, so “Library” steps in.
  assert.equal(libraryFolderName('???'), 'Brindlewick - Library')
})

test('the steps of the storage in use come first', () => {
  // Only the storage in use moves up; the others keep their order. A null path matches none, so
  // nothing moves.
  const order = (path: string | null) => keepLocalSteps(path, 'it').map(({ provider }) => provider)
  assert.deepEqual(order('/home/mara/Dropbox/Team'), ['dropbox', 'onedrive', 'google-drive'])
  assert.deepEqual(order(null), ['onedrive', 'google-drive', 'dropbox'])
})
