/*
 * Checks how the steps of a prompt set are read and written, which prompts may become steps, and
 * when a prompt may move to another library. The first two tests work on plain values. The others
 * fill a test database through openLibraryWith and call the rules directly, without a save around
 * them. Refusals are compared by their full message, since the order of the checks decides which
 * one a prompt with several problems gets.
 */
import assert from 'node:assert/strict'
import type { DatabaseSync } from 'node:sqlite'
import { type TestContext, test } from 'node:test'
import { getDb } from '../../storage/database.ts'
import { adoptTeamLibrary } from '../../storage/libraries.ts'
import { runAsClient } from '../../storage/requestContext.ts'
import { parsePromptSteps } from '../../storage/storedLists.ts'
import { openTestLibrary } from '../../storage/testLibrary.ts'
import {
  assertPromptSetLinksStay,
  assertPromptSetSteps,
  type MovedPromptRow,
  PromptSetError,
  promptStepsJson,
  setsUsingPrompt,
  stepsOfInput,
} from './setSteps.ts'

test('steps are stored with only the choices that are off', () => {
  const stored =
    '["a",{"promptId":"b","includeStep":true,"includeName":false,"other":1},{"promptId":"c","includeStep":0},7]'
  const steps = parsePromptSteps(stored)
  // includeStep: true is the default and is dropped, includeStep: 0 isn't false and so counts as
  // on, and the unknown key and the bare 7 disappear.
  assert.deepEqual(steps, [
    { promptId: 'a' },
    { promptId: 'b', includeName: false },
    { promptId: 'c' },
  ])
  assert.equal(
    promptStepsJson(steps ?? []),
    '[{"promptId":"a"},{"promptId":"b","includeName":false},{"promptId":"c"}]',
  )
  for (const none of [null, '', 'x', '{}']) assert.equal(parsePromptSteps(none), null)
})

test('a change with both forms of steps takes the fuller one', () => {
  const promptSteps = [{ promptId: 'a', includeStep: false }]
  assert.deepEqual(stepsOfInput({ promptSteps, promptIds: ['b'] }), promptSteps)
  assert.deepEqual(stepsOfInput({ promptIds: ['b'] }), [{ promptId: 'b' }])
  assert.equal(stepsOfInput({}), null)
})

/**
 * Inserts the rows directly, so that states such as a set with a deleted step can be set up
 * without the save rules. A prompt belongs to 'local' unless its columns name another
 * workspace_id.
 */
function openLibraryWith(
  t: TestContext,
  prompts: Record<string, Record<string, string>>,
): DatabaseSync {
  openTestLibrary(t)
  const db = getDb()
  for (const [id, columns] of Object.entries(prompts)) {
    const row = { id, name: `The ${id}`, prompt_type: '', save_mode: 'static', ...columns }
    const names = Object.keys(row)
    db.prepare(
      `INSERT INTO prompts (${names.join(', ')}, created_at, updated_at)
       VALUES (${names.map((name) => `:${name}`).join(', ')}, '', '')`,
    ).run(row)
  }
  return db
}

test('only usable prompts of the set’s own library may be added as steps', (t) => {
  // The prompt elsewhere is archived as well. Its refusal below shows that the library is checked
  // before the archive.
  const db = openLibraryWith(t, {
    usable: {},
    deleted: { deleted_at: 'now' },
    set: { format: 'set' },
    document: { format: 'markdown' },
    skill: { prompt_type: ' skill ' },
    elsewhere: { workspace_id: 'team', archived_at: 'now' },
    archived: { archived_at: 'now' },
  })
  adoptTeamLibrary('team', 'Team', 'folder')
  assertPromptSetSteps(db, 'local', ['usable', 'usable'])
  for (const [id, problem] of [
    ['missing', 'There\'s no prompt with the id "missing" to add to the set.'],
    ['deleted', 'There\'s no prompt with the id "deleted" to add to the set.'],
    ['set', '"The set" is a prompt set. A set can\'t hold another set.'],
    ['document', '"The document" is a document. A prompt set holds prompts only.'],
    ['skill', '"The skill" is a Skill. A prompt set holds prompts only.'],
    [
      'elsewhere',
      '"The elsewhere" is in another library. A prompt set can only use prompts from its own library.',
    ],
    ['archived', '"The archived" is archived. Restore it first, then add it to the set.'],
  ] as const) {
    assert.throws(
      () => assertPromptSetSteps(db, 'local', ['usable', id]),
      new PromptSetError(problem),
    )
    // The same id passes once it is among the previous steps, so a set can still be saved with it.
    assertPromptSetSteps(db, 'local', ['usable', id], [id])
  }
  db.exec("UPDATE libraries SET ai_app_access = 'off' WHERE id = 'team'")
  // A prompt in a library closed to AI apps is reported like a missing id, so its name doesn't get
  // out.
  assert.throws(
    () => runAsClient('mcp', () => assertPromptSetSteps(db, 'local', ['elsewhere'])),
    new PromptSetError('There\'s no prompt with the id "elsewhere" to add to the set.'),
  )
  // The limit is checked before the lookup, so 51 unknown ids give the message about the number.
  assert.throws(
    () => assertPromptSetSteps(db, 'local', Array(51).fill('missing')),
    new PromptSetError('A prompt set holds up to 50 steps.'),
  )
})

test('a prompt and the sets that use it stay in one library', (t) => {
  // The steps of other contain the text step-2, which a plain text search would also find for
  // step. The set free holds only a deleted prompt, which doesn't tie it to a library. Inserting b
  // before a shows that the sets are sorted by name.
  const db = openLibraryWith(t, {
    step: {},
    'step-2': {},
    gone: { deleted_at: 'now' },
    b: { format: 'set', prompt_ids: '["step"]' },
    a: { format: 'set', prompt_ids: '["gone",{"promptId":"step"}]' },
    other: { format: 'set', prompt_ids: '["step-2"]' },
    free: { format: 'set', prompt_ids: '["gone"]' },
  })
  assert.deepEqual(
    setsUsingPrompt(db, 'step').map((set) => set.id),
    ['a', 'b'],
  )

  const move = (id: string, together: string[] = []) => {
    const row = db.prepare('SELECT * FROM prompts WHERE id = ?').get(id)
    assertPromptSetLinksStay(db, row as MovedPromptRow, new Set(together))
  }
  move('free')
  // The set may leave when its step moves along.
  move('a', ['a', 'step'])
  const rule = 'A prompt set can only use prompts from its own library.'
  for (const [id, message] of [
    [
      'a',
      `"The a" uses a prompt in its library: "The step". ${rule} Take it out of the set first.`,
    ],
    [
      'step',
      `"The step" is a step of prompt sets: "The a", "The b". ${rule} Take it out of those sets first.`,
    ],
    [
      'step-2',
      `"The step-2" is a step of a prompt set: "The other". ${rule} Take it out of that set first.`,
    ],
  ] as const) {
    assert.throws(() => move(id), { message, status: 409, code: 'PROMPT_SET_LINK' })
  }
})
