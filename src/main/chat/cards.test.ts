// What a person allows is what happens: all that the library shows differently after a change must
// have stood on its card.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { LIBRARY_TOOLS } from '../../shared/chat/tools/table.ts'
import { openTestApi } from '../api/testApi.ts'
import { cardInputs, cardTargets, makeCardLibrary, untoldChanges } from './testCards.ts'

test('each tool’s card tells what comes of each of its fields, alone and together', async (t) => {
  await openTestApi(t)
  const found: string[] = []
  let total = 0
  for (const tool of LIBRARY_TOOLS.filter(({ access }) => access === 'write')) {
    for (const target of cardTargets(tool)) {
      const count = cardInputs(tool, makeCardLibrary(), 'x').length
      for (let index = 0; index < count; index += 1) {
        const ids = makeCardLibrary()
        const input = tool.input.parse(cardInputs(tool, ids, ids[target])[index])
        const { changes, untold } = await untoldChanges(tool, input)
        total += changes
        const call = `${tool.name} of ${target} with ${JSON.stringify(input).slice(0, 200)}`
        if (untold.length > 0) found.push([call, ...untold].join('\n  '))
      }
    }
  }
  assert.deepEqual(found, [])
  assert.ok(total > 500, `${total} changes`)
})
