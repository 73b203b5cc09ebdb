import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { test } from 'node:test'
import { DESCRIPTION_NEEDED } from '../../../shared/skills/readSkill.ts'
import { readZip } from '../../../shared/skills/readZip.ts'
import { openTestLibrary } from '../../storage/testLibrary.ts'
import { createFolder } from '../folders.ts'
import { createVariable } from '../variables/variables.ts'
import { createPrompt, deletePrompt, getPrompt, getPrompts, updatePrompt } from './prompts.ts'
import { createPromptFromCode } from './saveFromCode.ts'
import {
  DYNAMIC_SKILL,
  getSkill,
  getSkillZip,
  NOT_A_SKILL,
  saveSkill,
  updateSkill,
} from './skills.ts'

const skillMd = (name: string, instructions: string) =>
  `---\nname: ${name}\ndescription: Reads PDF files\n---\n\n${instructions}\n`

test('a Skill is saved from its SKILL.md, and read back as it was sent', (t) => {
  openTestLibrary(t)
  const folder = createFolder({ name: 'Skills', parentId: null })
  const saved = saveSkill({
    skillMd: skillMd('PDF Processing', '# Reading PDFs\n\nFor {{who}}. {{! Mine }}'),
    files: [{ path: 'refs/a.md', text: 'A' }],
    folderId: folder.id,
    tags: ['pdf'],
  })
  assert.deepEqual(
    [saved.name, saved.skillName, saved.files],
    ['Reading PDFs', 'pdf-processing', 1],
  )
  assert.match(saved.fixes[0]!, /was changed to ‘pdf-processing’/)
  const prompt = getPrompt(saved.id)!
  assert.deepEqual([prompt.kind, prompt.folderId, prompt.tags], ['skill', folder.id, ['pdf']])

  const read = getSkill(saved.id)!
  assert.equal(read.folderName, 'pdf-processing')
  assert.match(read.skillMd, /For {{who}}\. {{! Mine }}/)
  assert.deepEqual(read.files, [{ path: 'refs/a.md', text: 'A' }])

  // Without a list, the files stay; an empty one removes them.
  const next = skillMd('pdf', 'No heading.')
  assert.deepEqual(updateSkill(saved.id, { skillMd: next })?.files, 1)
  const replaced = updateSkill(saved.id, { skillMd: next, files: [] })!
  // The title isn't in such a text, and stays.
  assert.deepEqual([replaced.name, replaced.files], ['Reading PDFs', 0])
  assert.deepEqual([getPrompt(saved.id)?.tags, getPrompt(saved.id)?.folderId], [['pdf'], folder.id])
})

test('what is no Skill is refused before its new text is read', (t) => {
  openTestLibrary(t)
  assert.throws(() => saveSkill({ skillMd: '---\nname: pdf\n---\n' }), {
    message: DESCRIPTION_NEEDED,
  })
  assert.deepEqual(getPrompts(), [])

  const base = { name: 'Letter', description: '', tags: [], saveMode: 'static' as const }
  const prompt = createPrompt(base)
  const document = createPrompt({ ...base, format: 'markdown' })
  const dynamic = createPrompt({ ...base, saveMode: 'dynamic', kind: 'skill' })
  const unreadable = { skillMd: 'no front matter' }
  assert.throws(() => updateSkill(prompt.id, unreadable), { message: NOT_A_SKILL })
  assert.throws(() => updateSkill(dynamic.id, unreadable), { message: DYNAMIC_SKILL })
  assert.throws(() => getSkill(document.id), { message: /^That is a Markdown document/ })
  assert.throws(() => getSkillZip(prompt.id), { message: /^That isn't a Skill\. Use get_prompt/ })
  assert.equal(updateSkill('gone', unreadable), null)
})

test('a Skill built from blocks is read with its blocks', (t) => {
  openTestLibrary(t)
  const blocks = [
    { name: 'Steps', type: 'Task', content: 'Ask {{who}}. {{! Mine }}', includeName: true },
  ]
  const { id } = createPromptFromCode({
    name: 'Asking',
    description: 'Asks',
    tags: [],
    kind: 'skill',
    skill: { name: 'asking' },
    saveMode: 'dynamic',
    code: JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks }),
  })
  assert.match(getSkill(id)!.skillMd, /\n# Asking\n\n## Steps\n\nAsk {{who}}\. {{! Mine }}\n$/)
})

test('a download holds the finished Skill, always the same bytes', async (t) => {
  openTestLibrary(t)
  createVariable({ name: 'who', value: '', runtime: true })
  const files = [{ path: 'refs/a.md', text: 'A' }]
  const { id } = saveSkill({ skillMd: skillMd('pdf', 'For {{who}}.{{! Mine }}'), files })

  const zip = getSkillZip(id, 'local', { values: { who: 'Ada' } })!
  assert.deepEqual([zip.folderName, zip.filename], ['pdf', 'pdf.zip'])
  assert.equal(zip.sha256, createHash('sha256').update(zip.bytes).digest('hex'))
  assert.deepEqual(getSkillZip(id, 'local', { values: { who: 'Ada' } }), zip)
  const { files: entries } = await readZip(zip.bytes)
  const texts = entries.map(({ path, data }) => [path, new TextDecoder().decode(data)])
  assert.deepEqual(
    texts.map(([path]) => path),
    ['pdf/SKILL.md', 'pdf/refs/a.md'],
  )
  assert.match(texts[0]![1]!, /\nFor Ada\.\n$/)
})

test('a Skill with a problem can be read, but not downloaded', (t) => {
  openTestLibrary(t)
  const base = { name: 'Linked', description: '', tags: [], saveMode: 'static' as const }
  const document = createPrompt({ ...base, format: 'markdown' })
  const files = [{ path: 'linked.md', documentId: document.id }]
  const { id } = saveSkill({ skillMd: skillMd('pdf', 'See linked.md'), files })
  deletePrompt(document.id)
  const problem = '‘linked.md’ points to a document that is no longer in your library.'
  assert.equal(getSkill(id)?.warnings.at(-1), problem)
  assert.throws(() => getSkillZip(id), {
    message: `This Skill can't be downloaded yet: ${problem}`,
  })
  updatePrompt(id, { files: [] })
  assert.equal(getSkillZip(id)?.filename, 'pdf.zip')
})
