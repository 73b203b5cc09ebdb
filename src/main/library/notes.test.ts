import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openTestLibrary } from '../storage/testLibrary.ts'
import { createBlock, deleteBlock, setBlockArchived } from './blocks/blocks.ts'
import { createNote, deleteNote, getAllNotes, getNotes, updateNote } from './notes.ts'

const block = { type: 'Intro', name: 'Hello', content: 'Hi' }

test('comments are written, changed and deleted; a blank author is none', (t) => {
  openTestLibrary(t)
  const blockId = createBlock(block).id
  setBlockArchived(blockId, true)
  const first = createNote('block', blockId, { content: 'Shorter?', author: ' Ada ' })!
  const second = createNote('block', blockId, { content: 'No', author: '  ' })!
  assert.deepEqual([first.author, second.author], ['Ada', null])

  const changed = updateNote(first.id, { content: 'Longer?' })!
  assert.deepEqual([changed.author, changed.content], ['Ada', 'Longer?'])
  assert.equal(updateNote(first.id, { author: null })?.author, null)
  assert.deepEqual(
    getNotes('block', blockId).map((note) => [note.content, note.libraryId]),
    [
      ['Longer?', 'local'],
      ['No', 'local'],
    ],
  )
  deleteNote(first.id)
  assert.deepEqual(
    getAllNotes('block').map((note) => note.id),
    [second.id],
  )
})

test('comments stay in their library, and off deleted items', (t) => {
  openTestLibrary(t)
  const blockId = createBlock(block).id
  const note = createNote('block', blockId, { content: 'Mine' })!
  assert.equal(updateNote(note.id, { content: 'Theirs' }, 'team'), null)
  deleteNote(note.id, 'team')
  assert.equal(createNote('prompt', blockId, { content: 'No prompt' }), null)
  deleteBlock(blockId)
  assert.equal(createNote('block', blockId, { content: 'Too late' }), null)
  assert.equal(getNotes('block', blockId)[0]?.content, 'Mine')
})
