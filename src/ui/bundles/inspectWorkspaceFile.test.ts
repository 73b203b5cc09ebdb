import assert from 'node:assert/strict'
import { test } from 'node:test'
import { summarizeBundleImport } from './bundleTexts.ts'
import { inspectWorkspaceFile } from './inspectWorkspaceFile.ts'

const HEAD = '"brindlewickBundle": "brindlewick/workspace-bundle/v2", "exportedAt": "2026-01-02"'

test('a bundle tells its time and what it holds', async () => {
  const text = `\uFEFF{"blocks": [1], "blocks": [{"a": [1, 2]}, "},{", 3], "notes": [], "folders": {"x": 1},
    "settings": {"prompts": [1]}, "prompts": [[]], "__proto__": [1], "ofTeam": true, ${HEAD}}`
  const { exportedAt, counts, ofTeam } = await inspectWorkspaceFile(new Blob([text]))
  assert.deepEqual([exportedAt, ofTeam], ['2026-01-02', true])
  assert.deepEqual(counts, {
    folders: 0,
    blocks: 3,
    prompts: 1,
    variables: 0,
    notes: 0,
    expectedOutputs: 0,
    attachments: 0,
  })
})

const NO_JSON = 'That file is not valid JSON.'
const NO_BUNDLE = 'That file is not a Brindlewick workspace export or bundle.'
for (const [what, text, message] of [
  ['empty', '', NO_JSON],
  ['cut off', `{${HEAD}, "blocks": [1`, NO_JSON],
  ['damaged inside a value', `{${HEAD}, "blocks": [{"a" 1}]}`, NO_JSON],
  ['with something behind it', `{${HEAD}} x`, NO_JSON],
  ['a list', '[1]', NO_BUNDLE],
  ['another document', '{"a": 1}', NO_BUNDLE],
  ['without its time', `{${HEAD}, "exportedAt": 5}`, 'Bundle is missing exportedAt.'],
  [
    'from an older version',
    '{"marrowGateExport": "marrowGate/workspace-export/v1"}',
    "This file is from an older version of Brindlewick and can't be imported. Export a new bundle from the app you made it in.",
  ],
] as const) {
  test(`a file that can’t be imported: ${what}`, async () => {
    await assert.rejects(inspectWorkspaceFile(new Blob([text])), { message })
  })
}

test('the sentence of an import names what was left out', () => {
  const nothing = { blockVersions: 0, promptVersions: 0, skillFiles: 0, aiRuns: 0 }
  const counts = { folders: 1, blocks: 2, prompts: 3, variables: 4, notes: 5, expectedOutputs: 6 }
  const summary = { ...nothing, ...counts, attachments: 7, blockRefsDropped: 0 }
  assert.equal(
    summarizeBundleImport({
      ...summary,
      mode: 'merge',
      variablesSkipped: 2,
      attachmentsMissing: 1,
    }),
    "Imported 1 folders, 2 blocks, 3 prompts, 4 variables, 5 comments, 6 expected outputs, 7 attachments. Skipped 2 variable(s) — a variable of that name already exists. 1 attachment(s) were referenced by the file but their bytes weren't included.",
  )
})
