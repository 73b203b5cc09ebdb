import { randomUUID } from 'node:crypto'
import { insertAiRun } from '../library/aiRuns.ts'
import { createBlock, deleteBlock, updateBlock } from '../library/blocks/blocks.ts'
import { createExpectedOutput } from '../library/expectedOutputs.ts'
import { createFolder } from '../library/folders.ts'
import { setArchived } from '../library/itemState.ts'
import { createNote } from '../library/notes.ts'
import { createPrompt } from '../library/prompts/prompts.ts'
import { createPromptFromCode } from '../library/prompts/saveFromCode.ts'
import { saveSkill } from '../library/prompts/skills.ts'
import { createVariable } from '../library/variables/variables.ts'
import { getDb } from '../storage/database.ts'
import { streamWorkspaceBundle } from './write/streamWorkspaceBundle.ts'

/** A library with every kind of item, and with every member that an entry can have. */
export function fillLibrary(libraryId = 'local') {
  const folder = createFolder({ name: 'Work', parentId: null }, libraryId)
  const drafts = createFolder({ name: 'Drafts', parentId: folder.id }, libraryId)
  const block = createBlock(
    {
      type: 'Task',
      name: 'Greet',
      content: 'Hello „{{who}}“ 😀',
      tags: ['a'],
      folderId: drafts.id,
    },
    libraryId,
  )
  updateBlock(block.id, { content: 'Good morning, {{who}}', rating: 4, favorite: true }, libraryId)
  const archived = createBlock({ type: 'Role', name: 'Old', content: 'x', tags: [] }, libraryId)
  setArchived('block', archived.id, true, libraryId)
  const gone = createBlock({ type: 'Role', name: 'Gone', content: 'x', tags: [] }, libraryId)
  deleteBlock(gone.id, libraryId)

  const blocks = [{ id: block.id }, { type: 'Role', name: 'Own', content: 'Only here' }]
  const prompt = createPromptFromCode(
    {
      name: 'Built',
      description: '',
      tags: [],
      saveMode: 'dynamic',
      code: JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks }),
    },
    libraryId,
  )
  const base = { description: 'd', promptType: 'User Prompt', tags: ['b'] }
  const document = createPrompt(
    {
      ...base,
      name: 'Doc',
      saveMode: 'static',
      format: 'markdown',
      staticText: '# Doc',
      folderId: drafts.id,
    },
    libraryId,
  )
  const old = createPrompt(
    { ...base, name: 'Old', saveMode: 'static', staticText: 'Old', maxCharCount: 500 },
    libraryId,
  )
  setArchived('prompt', old.id, true, libraryId)
  createPrompt(
    {
      ...base,
      name: 'Set',
      saveMode: 'dynamic',
      format: 'set',
      promptSteps: [{ promptId: prompt.id, includeName: false }],
    },
    libraryId,
  )
  const skill = saveSkill(
    {
      skillMd: '---\nname: pdf\ndescription: Reads files\nlicense: MIT\n---\n\nSee docs/a.md\n',
      files: [
        { path: 'docs/a.md', text: 'A' },
        { path: 'docs/b.md', documentId: document.id },
      ],
    },
    libraryId,
  )
  createVariable(
    { name: 'Who', value: 'Ada', runtime: true, hasChoices: true, choices: ['Ada', 'Bob'] },
    libraryId,
  )
  createNote('block', block.id, { content: 'A comment' }, libraryId)
  createExpectedOutput(
    'prompt',
    skill.id,
    {
      content: 'Fine',
      aiTool: 'Chat',
      aiModel: 'm',
      attachment: { filename: 'a.bin', mimeType: 'application/x', dataBase64: BYTES },
    },
    libraryId,
  )
  if (libraryId === 'local') {
    insertAiRun(getDb(), {
      id: randomUUID(),
      createdAt: new Date().toISOString(),
      provider: 'openai',
      model: 'm',
      target: 'block',
      itemId: block.id,
      outcome: 'accepted',
      errorMessage: null,
      inputTokens: 1,
      outputTokens: null,
      reasoningTokens: null,
      tokensEstimated: false,
      durationMs: 1.5,
    })
  }
  return { folder, drafts, block, archived, gone, prompt, document, skill }
}

const BYTES = Buffer.from(Array.from({ length: 400_000 }, (_, at) => at % 251)).toString('base64')

export async function exportText(libraryId = 'local'): Promise<string> {
  let text = ''
  await streamWorkspaceBundle(libraryId, async (piece) => {
    text += piece
  })
  return text
}

/** The columns of a library's items in which every text is encrypted. */
export function sealedColumns(): string[] {
  const tables = getDb()
    .prepare("SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sync_%'")
    .all()
  return tables.flatMap(({ name }) => {
    const rows = getDb().prepare(`SELECT * FROM ${name}`).all()
    const columns = Object.keys(rows[0] ?? {}).filter((column) => {
      const texts = rows.map((row) => row[column]).filter(Boolean)
      return texts.length > 0 && texts.every((text) => String(text).startsWith('enc:v1:'))
    })
    return columns.map((column) => `${name}.${column}`)
  })
}
