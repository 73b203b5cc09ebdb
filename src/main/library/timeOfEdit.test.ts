import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createLibrary } from '../storage/libraries.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import { createBlock, updateBlock } from './blocks/blocks.ts'
import { createFolder, updateFolder } from './folders.ts'
import { moveBlock, movePrompt } from './moves.ts'
import { createNote, updateNote } from './notes.ts'
import { createPrompt, updatePrompt } from './prompts/prompts.ts'
import { createVariable, updateVariable } from './variables/variables.ts'

test('an edit is later than the one before, though that came from a clock that was ahead', (t) => {
  openTestLibrary(t)
  const now = Date.parse('2026-03-01')
  t.mock.timers.enable({ apis: ['Date'], now })
  const block = { type: 'Role', name: 'a', content: '' }
  const text = { saveMode: 'static', staticText: '' } as const
  const prompt = { ...text, name: 'a', description: '', tags: [] }
  const team = createLibrary({ name: 'Team' }).id
  let variables = 0
  const items = [
    { make: () => createBlock(block), edit: (id: string) => updateBlock(id, { name: 'b' }) },
    { make: () => createPrompt(prompt), edit: (id: string) => updatePrompt(id, { name: 'b' }) },
    { make: () => createBlock(block), edit: (id: string) => moveBlock(id, team) },
    { make: () => createPrompt(prompt), edit: (id: string) => movePrompt(id, team)?.prompt },
    {
      make: () => createVariable({ name: `v${++variables}`, value: '' }),
      edit: (id: string) => updateVariable(id, { value: 'b' }),
    },
    {
      make: () => createFolder({ name: 'a', parentId: null }),
      edit: (id: string) => updateFolder(id, { name: 'b' }),
    },
    {
      make: () => createNote('block', createBlock(block).id, { content: 'a' }),
      edit: (id: string) => updateNote(id, { content: 'b' }),
    },
  ]
  const HOUR = 60 * 60 * 1000
  for (const { make, edit } of items) {
    const editedAt = (madeAt: number) => {
      t.mock.timers.setTime(madeAt)
      const { id } = make()!
      t.mock.timers.setTime(now)
      return Date.parse(edit(id)!.updatedAt)
    }
    assert.equal(editedAt(now), now + 1)
    assert.equal(editedAt(now + HOUR), now + HOUR + 1)
    // A date that is only wrong is put right.
    assert.equal(editedAt(now + 1000 * 24 * HOUR), now)
  }
})
