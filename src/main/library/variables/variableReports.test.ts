import assert from 'node:assert/strict'
import { test } from 'node:test'
import { getDb } from '../../storage/database.ts'
import { createLibrary, updateLibrary } from '../../storage/libraries.ts'
import { runAsClient } from '../../storage/requestContext.ts'
import { openTestLibrary } from '../../storage/testLibrary.ts'
import { createBlock, updateBlock } from '../blocks/blocks.ts'
import { createPrompt } from '../prompts/prompts.ts'
import {
  getUnresolvedVariables,
  getVariablesWithUsedBy,
  getVariableWithUsedBy,
} from './variableReports.ts'
import { createVariable } from './variables.ts'

const block = { type: 'Role', name: 'Reader', content: 'For {{who}}.{{! Not {{me}} }}' }
const prompt = { name: 'Ask', description: '', tags: [] }
const refTo = (blockId: string) => ({ blockId, includeName: false, includeType: false })

test('where a variable is used, and what no variable answers', (t) => {
  openTestLibrary(t)
  const team = createLibrary({ name: 'Team' }).id
  assert.deepEqual(getVariablesWithUsedBy(['local']), [])

  const reader = createBlock(block, team)
  const dynamic = createPrompt({ ...prompt, saveMode: 'dynamic', blockRefs: [refTo(reader.id)] })
  const fixed = createPrompt({ ...prompt, saveMode: 'static', staticText: 'To {{WHO}} {{!{{a}}}}' })
  createPrompt({ ...prompt, saveMode: 'static', staticText: '{{b}}', format: 'markdown' })
  const skill = createPrompt({ ...prompt, saveMode: 'static', kind: 'skill', description: '{{c}}' })
  const who = { blocks: { [reader.id]: ['who'] }, prompts: { [dynamic.id]: ['who'] } }
  assert.deepEqual(JSON.parse(JSON.stringify(getUnresolvedVariables())), {
    blocks: who.blocks,
    prompts: { ...who.prompts, [fixed.id]: ['WHO'], [skill.id]: ['c'] },
  })

  const { id } = createVariable({ name: 'who', value: 'you' })
  const usesOf = (libraryId = 'local') =>
    getVariableWithUsedBy(id, libraryId)?.usedBy.map((use) => use.id)
  // The team has no such variable, so its block may get this one, too.
  assert.deepEqual(usesOf(), [reader.id, dynamic.id, fixed.id])
  assert.equal(usesOf(team), undefined)
  assert.deepEqual(Object.keys(getUnresolvedVariables().prompts), [skill.id])

  updateLibrary(team, { settings: { aiAppAccess: 'off' } })
  assert.deepEqual(runAsClient('mcp', usesOf), [fixed.id])
})

test('the names in a text are known anew when it changes, and read once when it doesn’t', (t) => {
  openTestLibrary(t)
  const { id } = createBlock(block)
  const names = () => getUnresolvedVariables().blocks[id]
  assert.deepEqual(names(), ['who'])
  updateBlock(id, { content: '{{whom}}' })
  assert.deepEqual(names(), ['whom'])

  // A damaged text can't be decrypted; only its beginning, end and length tell it apart.
  const damage = (from: number) =>
    getDb().exec(`
      UPDATE blocks SET content = substr(content, 1, ${from}) || '!!' || substr(content, ${from + 3})`)
  damage(25)
  assert.deepEqual(names(), ['whom'])
  damage(10)
  assert.equal(names(), undefined)
})
