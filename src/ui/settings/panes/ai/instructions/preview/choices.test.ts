/*
 * Checks that itemsFor sorts prompts under the target whose editor handles them. 'Built' is saved
 * as dynamic and appears in neither list, and the Skill counts as a document.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ListedPrompt } from '../../../../../../shared/items.ts'
import { itemsFor } from './choices.ts'

test('a text is previewed as its editor sends it', () => {
  // The cast allows entries with no id, so their names must differ to give a settled order.
  const prompts = [
    { name: 'Letter', format: 'standard', saveMode: 'static' },
    { name: 'Built', format: 'standard', saveMode: 'dynamic' },
    { name: 'Notes', format: 'markdown', saveMode: 'static' },
    { name: 'Skill', format: 'standard', saveMode: 'static', promptType: 'Skill' },
  ] as ListedPrompt[]
  const namesFor = (target: 'staticPrompt' | 'markdownDoc') =>
    itemsFor(target, '', { blocks: [], embedded: [], prompts }).map(({ name }) => name)
  assert.deepEqual(namesFor('staticPrompt'), ['Letter'])
  assert.deepEqual(namesFor('markdownDoc'), ['Notes', 'Skill'])
})
