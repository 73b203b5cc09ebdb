// Models hand back whole what a tool gave them, with a word changed.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { GivenItems } from '../../shared/chat/tools/GivenItems.ts'
import { LIBRARY_TOOLS } from '../../shared/chat/tools/table.ts'
import { checkInput } from '../../shared/chat/tools/tool.ts'
import { chatRequest } from '../api/ownRequest.ts'
import { openTestApi } from '../api/testApi.ts'
import { createBlock, getBlock } from '../library/blocks/blocks.ts'
import {
  createPrompt,
  deletePrompt,
  getPrompt,
  getPromptFiles,
  updatePrompt,
} from '../library/prompts/prompts.ts'
import { createVariable } from '../library/variables/variables.ts'

const use = async (name: string, input: object, given = new GivenItems()) => {
  const tool = LIBRARY_TOOLS.find((tool) => tool.name === name)!
  const checked = checkInput(tool.input, input)
  if ('problem' in checked) return { isError: true, text: checked.problem }
  return given.begin(tool, checked.value, chatRequest).run()
}

const words = { description: 'Old', tags: ['a'] }

function makeItems() {
  const block = createBlock({ type: 'Role', name: 'Reader', content: 'Old' }).id
  const text = { ...words, saveMode: 'static', staticText: 'Old' } as const
  const document = createPrompt({ ...text, name: 'Guide', format: 'markdown' }).id
  const prompt = createPrompt({ ...text, name: 'Trip' }).id
  const built = createPrompt({
    ...{ ...words, name: 'Built', saveMode: 'dynamic' },
    blockRefs: [{ blockId: block, includeName: true, includeType: false }],
  }).id
  const skill = createPrompt({
    ...{ ...text, name: 'Angebote für Großkunden', kind: 'skill', skill: { name: 'offers' } },
    files: [{ path: 'guide.md', documentId: document }],
  }).id
  const set = createPrompt({
    ...{ ...words, name: 'Morning', saveMode: 'dynamic', format: 'set' },
    promptSteps: [{ promptId: prompt, includeName: false }, { promptId: built }],
  }).id
  const variable = createVariable({ name: 'tone', value: 'Old' }).id
  return { block, document, prompt, built, skill, set, variable }
}

const fromCode = (blocks: object[], others = {}) => ({
  ...{ ...words, name: 'Built', saveMode: 'dynamic' },
  code: JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks, ...others }),
})

for (const [item, read, write, change] of [
  ['block', 'get_block', 'update_block', { content: 'New' }],
  ['prompt', 'get_prompt', 'update_prompt', { staticText: 'New' }],
  ['built', 'get_prompt', 'update_prompt', { description: 'New' }],
  ['document', 'get_prompt', 'update_prompt', { staticText: 'New' }],
  ['set', 'get_prompt', 'update_prompt', { description: 'New' }],
  ['set', 'get_prompt_set', 'update_prompt_set', { description: 'New' }],
  ['skill', 'get_skill', 'update_skill', { skillMd: '---\nname: x\ndescription: d\n---\nNew' }],
  ['variable', 'list_variables', 'update_variable', { value: 'New' }],
] as const) {
  test(`${write} takes what ${read} gives of a ${item}`, async (t) => {
    await openTestApi(t)
    const ids = makeItems()
    const id = ids[item]
    const before = getPrompt(id)
    const chat = new GivenItems()
    const isList = read === 'list_variables'
    const answer = JSON.parse((await use(read, isList ? {} : { id }, chat)).text)
    const given = isList ? answer[0] : answer
    const same = await use(write, given, chat)
    assert.equal(same.isError, undefined, same.text)
    assert.deepEqual(getPrompt(id), before)
    const changed = await use(write, { ...given, ...change }, chat)
    assert.equal(changed.isError, undefined, changed.text)
    const after = await use(read, isList ? {} : { id })
    assert.match(after.text, /New/)
    // The title of a Skill isn't in a text without a heading, and a link stays one.
    assert.equal(getPrompt(id)?.name, before?.name)
    if (item === 'skill') assert.equal(getPromptFiles(id)?.[0]?.linkedPromptId, ids.document)
  })
}

test('a Skill is handed back whose linked document is gone, and keeps its line ends', async (t) => {
  await openTestApi(t)
  const { document, skill } = makeItems()
  updatePrompt(skill, { staticText: 'One\r\nTwo' })
  deletePrompt(document)
  const before = getPrompt(skill)
  const chat = new GivenItems()
  const given = JSON.parse((await use('get_skill', { id: skill }, chat)).text)
  const same = await use('update_skill', given, chat)
  assert.equal(same.isError, undefined, same.text)
  assert.deepEqual(getPrompt(skill), before)
  const skillMd = given.skillMd.replace('Two', 'Three')
  const changed = await use('update_skill', { ...given, skillMd }, chat)
  assert.equal(changed.isError, undefined, changed.text)
  assert.equal(getPromptFiles(skill)?.[0]?.linkedPromptId, document)
})

for (const [what, name, input, refusal] of [
  [
    'a library',
    'update_block',
    ({ block }) => ({ id: block, libraryId: 'team' }),
    /move_to_library/,
  ],
  ['a format', 'update_prompt', ({ prompt }) => ({ id: prompt, format: 'set' }), /format can't be/],
  [
    'another kind',
    'update_prompt',
    ({ prompt }) => ({ id: prompt, kind: 'set' }),
    /format can't be/,
  ],
  [
    'a text for a prompt of blocks',
    'update_prompt',
    ({ built }) => ({ id: built, staticText: 'New', saveMode: 'dynamic' }),
    /^This prompt is built from blocks\. Change its blocks, or send saveMode "static" as well\.$/,
  ],
  [
    'a text for a new prompt of blocks',
    'create_prompt',
    () => ({ name: 'New', staticText: 'New', saveMode: 'dynamic' }),
    /^To save a text, send saveMode "static"\.$/,
  ],
  [
    'blocks for a text',
    'update_prompt',
    ({ prompt, block }) => ({
      ...{ id: prompt, blockRefs: [{ blockId: block, includeName: true, includeType: true }] },
    }),
    /^This prompt is a text\./,
  ],
  [
    'a save mode that would leave it empty',
    'update_prompt',
    ({ built }) => ({ id: built, saveMode: 'static', staticText: '' }),
    /^Send staticText as well/,
  ],
  [
    'a limit for a document',
    'update_prompt',
    ({ document }) => ({ id: document, maxCharCount: 5 }),
    /no character limit/,
  ],
  [
    'blocks for a document',
    'update_prompt',
    ({ document, block }) => ({
      ...{ id: document, saveMode: 'static', staticText: 'New' },
      blockRefs: [{ blockId: block, includeName: true, includeType: true }],
    }),
    /has no blocks/,
  ],
  [
    'another text of a linked document',
    'update_skill',
    ({ skill, document }) => ({
      ...{ id: skill, skillMd: '---\nname: x\ndescription: d\n---\nNew' },
      files: [{ path: 'guide.md', documentId: document, text: 'New' }],
    }),
    /guide\.md is a link to the document "Guide"/,
  ],
  [
    'another name of a step',
    'update_prompt_set',
    ({ set, prompt }) => ({ id: set, steps: [{ promptId: prompt, name: 'New' }] }),
    /^The name of a step is that of its prompt/,
  ],
  [
    'steps by their numbers',
    'update_prompt_set',
    ({ set, prompt, built }) => ({
      ...{
        id: set,
        steps: [
          { promptId: prompt, step: 2 },
          { promptId: built, step: 1 },
        ],
      },
    }),
    /^The steps run in the order of the list/,
  ],
  [
    'the rating of a set',
    'update_prompt_set',
    ({ set }) => ({ id: set, name: 'New', rating: 5 }),
    /^update_prompt_set has no field `rating`, so nothing was done\. Use update_prompt/,
  ],
  ...['block', 'prompt', 'folder', 'variable', 'note', 'expected_output'].map((kind) => [
    `a ${kind} that isn’t there`,
    `delete_${kind}`,
    () => ({ id: 'gone' }),
    /not found$/,
  ]),
  [
    'a field of no item',
    'update_variable',
    ({ variable }) => ({ id: variable, value: 'New', colour: 'red' }),
    /^update_variable has no field `colour`, so nothing was done\.$/,
  ],
  [
    'what a SKILL.md should say',
    'save_skill',
    () => ({ skillMd: '# PDF\n\nRead them.', description: 'Reads PDFs' }),
    /^save_skill has no field `description`.+ front matter of `skillMd`\.$/,
  ],
  [
    'a field of a block in code',
    'update_prompt_from_code',
    ({ built, block }) => ({ ...fromCode([{ id: block, name: 'Reader', rating: 5 }]), id: built }),
    /^blocks\[0\] has no member `rating`, so nothing was done\.$/,
  ],
  [
    'variables in code',
    'create_prompt_from_code',
    () => fromCode([], { variables: { tone: 'kind' } }),
    /^The code has no member `variables`/,
  ],
  [
    'a field of a step',
    'update_prompt_set',
    ({ set, prompt }) => ({ id: set, steps: [{ promptId: prompt, values: { who: 'Ann' } }] }),
    /^A step has no field `values`/,
  ],
  [
    'the tags of a Skill, beside its text',
    'update_skill',
    ({ skill }) => ({
      ...{ id: skill, skillMd: '---\nname: x\ndescription: d\n---\nNew', tags: ['new'] },
    }),
    /^update_skill has no field `tags`/,
  ],
] as [string, string, (ids: ReturnType<typeof makeItems>) => object, RegExp][]) {
  test(`what a tool can’t change is refused in words: ${what}`, async (t) => {
    await openTestApi(t)
    const { isError, text } = await use(name, input(makeItems()))
    assert.ok(isError, text)
    assert.match(text, refusal)
  })
}

for (const [what, name, input, changed] of [
  [
    'the kind of item, and what isn’t wanted',
    'update_block',
    ({ block: id }) => ({ id, name: 'New', itemType: 'block', recursive: false }),
    { name: 'New' },
  ],
  [
    'nothing in every other field',
    'update_prompt',
    ({ prompt: id }) => ({
      ...{ id, name: 'New', kind: null, category: null, tags: '', folderId: '', rating: '' },
      ...{ blockRefs: [], promptIds: [], promptSteps: [], skill: {}, files: [] },
    }),
    { name: 'New' },
  ],
  [
    'values written as texts',
    'update_prompt',
    ({ prompt: id }) => ({
      ...{ id, name: 2026, tags: 'new', folderId: 'null', rating: '5', favorite: 'true' },
      files: '[]',
    }),
    { name: '2026', tags: ['new'], rating: 5, favorite: true },
  ],
  [
    'a kind in other words',
    'add_tags',
    ({ block: id }) => ({ id, itemType: 'Blocks', tags: 'New' }),
    { tags: ['New'] },
  ],
  [
    'an empty text for a set',
    'update_prompt',
    ({ set: id }) => ({ id, name: 'New', staticText: '', files: [] }),
    { name: 'New' },
  ],
  [
    'the steps of a set in one way, and none in the other',
    'update_prompt',
    ({ set: id, prompt, built }) => ({ id, promptIds: [prompt, built], promptSteps: [] }),
    {},
  ],
  [
    'what a SKILL.md says, too',
    'update_skill',
    ({ skill: id }) => ({
      ...{ id, skillMd: '---\nname: x\ndescription: In\n  short\n---\nNew' },
      ...{ name: 'x', description: 'In short' },
    }),
    { description: 'In short', skill: { name: 'x' }, staticText: 'New' },
  ],
  [
    'what the library says of a block in code',
    'update_prompt_from_code',
    ({ built: id, block }) => ({
      ...{ ...fromCode([{ ...getBlock(block), includeName: true }], { name: 'Built' }), id },
    }),
    {},
  ],
] as [string, string, (ids: ReturnType<typeof makeItems>) => { id: string }, object][]) {
  test(`a call isn’t refused for a trifle: ${what}`, async (t) => {
    await openTestApi(t)
    const given = input(makeItems())
    const item = () => getPrompt(given.id) ?? getBlock(given.id)!
    const { updatedAt: _, ...before } = item()
    const chat = new GivenItems()
    // What is there is read before something else takes its place.
    const read = 'skillMd' in given ? 'get_skill' : getPrompt(given.id) ? 'get_prompt' : 'get_block'
    await use(read, { id: given.id }, chat)
    const { isError, text } = await use(name, given, chat)
    assert.equal(isError, undefined, text)
    assert.partialDeepStrictEqual(item(), { ...before, ...changed })
  })
}

test('a new prompt needs neither a description nor tags, and takes words copied from elsewhere', async (t) => {
  await openTestApi(t)
  const { block: blockId } = makeItems()
  const made = { name: 'New', saveMode: 'dynamic', blockRefs: [{ blockId }] }
  const { text } = await use('create_prompt', made)
  assert.partialDeepStrictEqual(JSON.parse(text), {
    ...{ description: '', tags: [] },
    blockRefs: [{ blockId, includeName: false, includeType: false }],
  })
  const copied = { name: 'Copied', type: 'Role', content: 'Hello', libraryId: 'team' }
  const { code } = fromCode([{ id: blockId }, copied])
  const { isError } = await use('create_prompt_from_code', {
    name: 'New',
    saveMode: 'dynamic',
    code,
  })
  assert.equal(isError, undefined)
})
