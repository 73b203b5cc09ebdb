import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Block, Note, Prompt, Variable } from '../../shared/items.ts'
import { plainText } from '../../shared/markdown/plainText.ts'
import type { ResolvedPrompt } from '../../shared/schemas/prompts.ts'
import type { SkillFileWithText, StoredSkill } from '../../shared/schemas/skills.ts'
import { getEmbeddedBlocks } from '../library/blocks/blocks.ts'
import { openTestApi } from './testApi.ts'

const TEXT =
  'Check src/*.ts and lib/*.ts, keep __init__.py. **Compute** 2*3*4 in C:\\temp\\_new, a&lt;b.'
const COPIED = TEXT.replaceAll('**', '')
const BLOCK = { name: 'A', type: 'Task', content: TEXT }
const PROMPT = { name: 'A', description: '', tags: [] }

test('a person copies what an AI app wrote, and the app reads it', async (t) => {
  const { call } = await openTestApi(t)
  async function assertKept(prompt: Prompt) {
    const { body } = await call<ResolvedPrompt>('mcp', `GET /prompts/${prompt.id}/resolve`)
    assert.equal(body.text, TEXT)
    const shown = await call<ResolvedPrompt>(
      'renderer',
      `GET /prompts/${prompt.id}/resolve?preview=1`,
    )
    assert.equal(plainText(shown.body.preview!.text), COPIED)
  }
  const { body: block } = await call<Block>('mcp', 'POST /blocks', BLOCK)
  assert.equal(plainText(block.content), COPIED)

  const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks: [BLOCK] })
  for (const [path, body] of [
    ['/prompts', { ...PROMPT, saveMode: 'static', staticText: TEXT }],
    [
      '/prompts',
      {
        ...PROMPT,
        saveMode: 'dynamic',
        blockRefs: [{ blockId: block.id, includeName: false, includeType: false }],
      },
    ],
    ['/prompts/from-code', { ...PROMPT, saveMode: 'dynamic', code }],
    ['/prompts/from-code', { ...PROMPT, saveMode: 'static', code }],
  ] as const) {
    await assertKept((await call<Prompt>('mcp', `POST ${path}`, body)).body)
  }

  // What it was given comes back as it is stored, also in something new.
  let { content } = block
  for (let round = 0; round < 10; round += 1) {
    const changed = content.replace(/^\w+/, round % 2 ? 'Check' : 'Look')
    const route = `PATCH /blocks/${block.id}`
    const { body } = await call<Block>('mcp', route, { content: changed })
    assert.equal(body.content, changed)
    content = body.content
  }
  assert.equal(content, block.content)
  const { body: copy } = await call<Block>('mcp', 'POST /blocks', { ...BLOCK, content })
  assert.equal(copy.content, content)
  // Half a character can't be stored, so it isn't told back either.
  const { body: cut } = await call<Block>('mcp', 'POST /blocks', { ...BLOCK, content: 'Hi \ud83d' })
  assert.equal(cut.content, 'Hi \ufffd')
})

test('documents and written Skills are taken letter by letter, and so is what the window saves', async (t) => {
  const { call } = await openTestApi(t)
  const written = { ...PROMPT, saveMode: 'static', staticText: TEXT }
  for (const [client, body] of [
    ['mcp', { ...written, format: 'markdown' }],
    ['mcp', { ...written, kind: 'skill', skill: { name: 'a' } }],
    ['renderer', written],
  ] as const) {
    const { body: prompt } = await call<Prompt>(client, 'POST /prompts', body)
    assert.equal(prompt.staticText, TEXT)
    const staticText = `${TEXT} *.a *.b`
    const changed = await call<Prompt>(client, `PATCH /prompts/${prompt.id}`, { staticText })
    assert.equal(changed.body.staticText, staticText)
  }
})

test('what an AI app copies from a block loses its backslashes where text is plain', async (t) => {
  const { call } = await openTestApi(t)
  const written = '*excl. VAT: ls "src/*.ts" (2*3)\n\n- a\n\n```\ngrep "x\\*y"\n```'
  const { body: block } = await call<Block>('mcp', 'POST /blocks', { ...BLOCK, content: written })
  const { content } = block
  assert.notEqual(content, written)

  const variable = { name: 'a', value: content, choices: ['src/\\*.ts', 'x\\*y'] }
  const { body: made } = await call<Variable>('mcp', 'POST /variables', variable)
  assert.deepEqual([made.value, made.choices], [written, ['src/*.ts', 'x\\*y']])
  const note = await call<Note>('mcp', `POST /blocks/${block.id}/notes`, { content })
  const output = { content: `ls \\*.ts ${content}`, aiTool: 'Chat', aiModel: 'm' }
  const sample = await call<Note>('mcp', `POST /blocks/${block.id}/expected-outputs`, output)
  assert.deepEqual([note.body.content, sample.body.content], [written, `ls \\*.ts ${written}`])
  await call('mcp', 'POST /variables', { name: 'text', value: '', runtime: true })
  const answer = { ...PROMPT, saveMode: 'static', staticText: 'Shorten: {{text}}' }
  const { body: run } = await call<Prompt>('mcp', 'POST /prompts', answer)
  const values = { text: content }
  const resolved = await call<ResolvedPrompt>('mcp', `POST /prompts/${run.id}/resolve`, { values })
  assert.equal(resolved.body.text, `Shorten: ${written}`)
  const skillMd = `---\nname: a\ndescription: b\n---\n\n${content}\n`
  const files = [{ path: 'refs/a.md', text: content }]
  const { body: skill } = await call<{ id: string }>('mcp', 'POST /skills', { skillMd, files })
  const stored = async () => (await call<Prompt>('mcp', `GET /prompts/${skill.id}`)).body.staticText
  assert.equal(await stored(), written)
  const file = async () => {
    const route = `GET /prompts/${skill.id}/files?withText=1`
    return (await call<SkillFileWithText[]>('mcp', route)).body[0]?.text
  }
  assert.equal(await file(), written)

  // What stands in the text itself already is meant so.
  const staticText = `${written}\n2\\*3`
  await call('renderer', `PATCH /prompts/${skill.id}`, { staticText })
  await call('mcp', `PATCH /prompts/${skill.id}`, { staticText: `${staticText} (2\\*3)` })
  assert.equal(await stored(), `${staticText} (2*3)`)
  await call('renderer', `PATCH /prompts/${skill.id}`, { files: [{ ...files[0], text: content }] })
  const longer = [{ ...files[0], text: `${content}!` }]
  await call('mcp', `PUT /skills/${skill.id}`, { skillMd, files: longer })
  assert.equal(await file(), `${content}!`)
})

test('a Skill’s file is what was sent, and so is the code in texts for people', async (t) => {
  const { call } = await openTestApi(t)
  const content = 'Look at \\*.md, 2\\*3 and A&amp;B.'
  await call('renderer', 'POST /blocks', { ...BLOCK, content })
  const command = 'find . -name \\*.md -size +$(expr 2\\*3 )k # A&amp;B'
  const sent: Record<string, string> = {
    Makefile: `list:\n\t${command}\n`,
    'page.html': '<p>A&amp;B 2\\*3</p>',
    'paper.tex': '2\\*3',
    'refs/a.md': [
      ...['```sh', command, '```', '', `Run \`${command}\` now.`, '', `    ${command}`],
      ...['', `- Or:\n    ~~~\n    ${command}\n    ~~~`, `- Or \`\`ls \`\n${command} \`\`.`],
      `>     ${command}`,
    ].join('\n'),
    'scripts/find.sh': command,
  }
  const skillMd = `---\nname: a\ndescription: b\n---\n\n${sent['refs/a.md']}`
  const files = Object.entries(sent).map(([path, text]) => ({ path, text }))
  const { body: skill } = await call<{ id: string }>('mcp', 'POST /skills', { skillMd, files })
  const read = async () => {
    const { body } = await call<StoredSkill>('mcp', `GET /skills/${skill.id}`)
    return { skillMd: body.skillMd, files: body.files.map(({ path, text }) => ({ path, text })) }
  }
  assert.deepEqual(await read(), { skillMd: `${skillMd}\n`, files })
  await call('mcp', `PUT /skills/${skill.id}`, { skillMd: `${skillMd} `, files })
  assert.deepEqual((await read()).files, files)

  const said = 'Look at *.md, 2*3 and A&B.'
  const listed = '1. One\n\n    - Two\n\n        '
  const forPeople = ['README.MD', 'a.markdown', 'b.txt'].map((path) => {
    return { path, text: listed + content }
  })
  const letter = { skillMd: `---\nname: c\ndescription: d\n---\n\n${content}`, files: forPeople }
  const { body: other } = await call<{ id: string }>('mcp', 'POST /skills', letter)
  const { body: stored } = await call<StoredSkill>('mcp', `GET /skills/${other.id}`)
  assert.ok(stored.skillMd.endsWith(`${said}\n`))
  for (const { text } of stored.files) assert.equal(text, listed + said)
})

test('an AI app’s tags are trimmed and there once, in its new blocks too', async (t) => {
  const { call } = await openTestApi(t)
  const tags = ['Mail', 'mail', ' Mail ', '', 'b']
  const save = async (route: string, body: object) =>
    (await call<{ tags: string[] }>('mcp', route, { ...body, tags })).body.tags
  const block = { type: 'Role', name: 'A', content: 'Text' }
  const prompt = { name: 'P', description: '', saveMode: 'dynamic' }
  const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks: [{ ...block, tags }] })
  assert.deepEqual(await save('POST /blocks', block), ['Mail', 'b'])
  assert.deepEqual(await save('POST /prompts/from-code', { ...prompt, code }), ['Mail', 'b'])
  assert.deepEqual(getEmbeddedBlocks(['local'])[0]?.tags, ['Mail', 'b'])
})

test('an AI app hears which variables its save still needs, and the window doesn’t', async (t) => {
  const { call } = await openTestApi(t)
  for (const variable of [
    { name: 'Language', value: '', runtime: true },
    { name: 'empty', value: '' },
  ]) {
    await call('renderer', 'POST /variables', variable)
  }
  const content = '{{language}} {{empty}} {{text}}'
  const missing = async (client: 'mcp' | 'renderer', route: string, body: object) =>
    (await call<{ id: string; unresolvedVariables?: string[] }>(client, route, body)).body
  const prompt = { name: 'P', description: '', tags: [], saveMode: 'static', staticText: content }
  const block = await missing('mcp', 'POST /blocks', { type: 'Role', name: 'A', content })
  const skillMd = `---\nname: a\ndescription: Asks\n---\n\n${content}`
  for (const { unresolvedVariables } of [
    block,
    await missing('mcp', 'POST /prompts', prompt),
    await missing('mcp', 'POST /skills', { skillMd }),
  ]) {
    assert.deepEqual(unresolvedVariables, ['empty', 'text'])
  }
  const change = { content: '{{language}}' }
  assert.ok(!('unresolvedVariables' in (await missing('mcp', `PATCH /blocks/${block.id}`, change))))
  assert.ok(!('unresolvedVariables' in (await missing('renderer', 'POST /prompts', prompt))))
})

test('an AI app brings back an earlier text as it was', async (t) => {
  const { call } = await openTestApi(t)
  const text = 'Compute 2\\*3 in src/\\*.ts'
  for (const [path, item, field] of [
    ['/blocks', BLOCK, 'content'],
    ['/prompts', { ...PROMPT, saveMode: 'static' }, 'staticText'],
  ] as const) {
    const { body: made } = await call<Block>('renderer', `POST ${path}`, { ...item, [field]: text })
    const save = (text: string) => call('mcp', `PATCH ${path}/${made.id}`, { [field]: text })
    await save('Short')
    assert.partialDeepStrictEqual((await save(text)).body, { [field]: text })
    // No other item may hold it, too.
    await call('renderer', `DELETE ${path}/${made.id}`)
  }
})

test('what an AI app copies from a Skill into a block keeps its backslashes', async (t) => {
  const { call } = await openTestApi(t)
  const content = 'Open C:\\temp\\_new'
  const skillMd = `---\nname: a\ndescription: b\n---\n\n${content}`
  await call('mcp', 'POST /skills', { skillMd })
  const { body: block } = await call<Block>('mcp', 'POST /blocks', { ...BLOCK, content })
  assert.equal(plainText(block.content), content)
})

test('an AI app hands back plain text with a backslash as it was given it', async (t) => {
  const { call } = await openTestApi(t)
  const text = 'a\\_b'
  const { body: block } = await call<Block>('mcp', 'POST /blocks', { ...BLOCK, content: 'a_b' })
  await call('renderer', `PATCH /blocks/${block.id}`, { content: text })
  const variable = { name: 'a', value: text, choices: [text] }
  const { body: made } = await call<Variable>('renderer', 'POST /variables', variable)
  const notes = `POST /blocks/${block.id}/notes`
  const { body: note } = await call<Note>('renderer', notes, { content: text })
  const skillMd = `---\nname: a\ndescription: ${text}\n---\n\nRead\n`
  const { body: skill } = await call<{ id: string }>('renderer', 'POST /skills', { skillMd })

  const changed = { value: `${text} now`, choices: [text] }
  const patched = await call<Variable>('mcp', `PATCH /variables/${made.id}`, changed)
  assert.partialDeepStrictEqual(patched.body, changed)
  const noted = await call<Note>('mcp', `PATCH /notes/${note.id}`, { content: `${text} now` })
  assert.equal(noted.body.content, `${text} now`)
  await call('mcp', `PUT /skills/${skill.id}`, { skillMd: skillMd.replace('Read', 'Write') })
  const { body: prompt } = await call<Prompt>('mcp', `GET /prompts/${skill.id}`)
  assert.deepEqual([prompt.description, prompt.staticText], [text, 'Write'])
})

test('a type or category that an AI writes in other capitals is the one that is there', async (t) => {
  const { call } = await openTestApi(t)
  const block = { name: 'A', type: 'role', content: 'Read' }
  const made = await call<Block>('mcp', 'POST /blocks', block)
  const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks: [block] })
  const prompt = { ...PROMPT, category: 'SYSTEM prompt', saveMode: 'dynamic', code }
  const built = await call<Prompt>('mcp', 'POST /prompts/from-code', prompt)
  const [own] = built.body.blockRefs!
  const inIt = await call<Block>('mcp', `GET /blocks/${own!.blockId}`)
  assert.deepEqual(
    [made.body.type, inIt.body.type, built.body.category],
    ['Role', 'Role', 'System Prompt'],
  )
  const retyped = code.replace(/"blocks":.*/, `"blocks":[{"id":"${own!.blockId}","type":"TASK"}]}`)
  await call('mcp', `PATCH /prompts/${built.body.id}/from-code`, { ...prompt, code: retyped })
  assert.equal((await call<Block>('mcp', `GET /blocks/${own!.blockId}`)).body.type, 'Task')
  const found = async (query: string) =>
    (await call<{ total: number }>('mcp', `GET /search?${query}`)).body.total
  assert.deepEqual([await found('type=role'), await found('category=system+prompt')], [1, 1])
  const same = await call<Block>('renderer', 'POST /blocks', block)
  assert.equal(same.body.type, 'role')
})
