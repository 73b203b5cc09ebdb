import assert from 'node:assert/strict'
import { test } from 'node:test'
import { readPastedText } from '../../shared/markdown/pastedText.ts'
import { plainText } from '../../shared/markdown/plainText.ts'
import { PLAIN_TEXTS } from '../../shared/markdown/testing/plainTexts.ts'
import { writeText } from '../../shared/markdown/writeText.ts'
import { tidyBlockContent } from '../../shared/text/blocks.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import { createBlock } from './blocks/blocks.ts'
import { blockForEvaluation, promptForEvaluation } from './evaluation.ts'
import { createPrompt } from './prompts/prompts.ts'
import { resolvePromptText } from './prompts/resolve.ts'
import { createPromptFromCode } from './prompts/saveFromCode.ts'
import { getSkill } from './prompts/skills.ts'

const base = { description: 'Does it', tags: [] }

test('an AI reads what was written, also in five blocks of one prompt and in a Skill', (t) => {
  openTestLibrary(t)
  for (let first = 0; first < PLAIN_TEXTS.length; first += 5) {
    const texts = PLAIN_TEXTS.slice(first, first + 5)
    const blocks = texts.map((text) => {
      const content = writeText({ content: readPastedText(text) })
      const { id } = createPrompt({ ...base, name: 'A', saveMode: 'static', staticText: content })
      assert.equal(resolvePromptText(id)?.text, text)
      assert.equal(promptForEvaluation(id, 'local')?.text, text)
      const block = createBlock({ type: 'Task', name: 'A', content })
      assert.equal(blockForEvaluation(block.id, 'local')?.text, text)
      return block
    })
    const blockRefs = blocks.map(({ id }) => ({
      blockId: id,
      includeName: false,
      includeType: false,
    }))
    const dynamic = { ...base, name: 'A', saveMode: 'dynamic' as const, blockRefs }
    const prompt = createPrompt(dynamic)
    const composed = texts.map(tidyBlockContent).join('\n')
    assert.equal(resolvePromptText(prompt.id)?.text, composed)
    assert.equal(promptForEvaluation(prompt.id, 'local')?.text, composed)

    const code = blocks.map(({ name, type, content }) => ({ name, type, content }))
    const fixed = createPromptFromCode({
      ...{ ...base, name: 'A', saveMode: 'static' },
      code: JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks: code }),
    })
    assert.equal(resolvePromptText(fixed.id)?.text, composed)
    const shown = resolvePromptText(prompt.id, 'local', {}, { preview: true })!.preview!.text
    assert.equal(plainText(fixed.staticText!), plainText(shown))

    const skill = createPrompt({ ...dynamic, kind: 'skill', skill: { name: 'a' } })
    // There, a blank line keeps most blocks apart.
    const written = withoutBlankLines(`\n# A\n\n${composed}\n`)
    for (const text of [resolvePromptText(skill.id)!.text, getSkill(skill.id)!.skillMd]) {
      assert.ok(withoutBlankLines(text).endsWith(written))
    }
  }
})

function withoutBlankLines(text: string): string {
  return text.replace(/\n+/g, '\n')
}

test('code below a hidden comment is read as it was written', (t) => {
  openTestLibrary(t)
  const code = '    def __init__(self, *a):\n        self.x = a'
  const content = writeText({ content: readPastedText(`{{! *Python* }}\n${code}`) })
  const block = { type: 'Task', name: 'A', content }
  const written = JSON.stringify({
    brindlewickFormat: 'blocks/v1',
    blocks: [{ ...block, content: 'Explain:' }, block],
  })
  const fixed = { ...base, name: 'A', saveMode: 'static' as const }
  const { id } = createPrompt({ ...fixed, staticText: content })
  const both = createPromptFromCode({ ...fixed, code: written })
  for (const [prompt, text] of [
    [id, code],
    [both.id, `Explain:\n${code}`],
  ] as const) {
    const { text: read, preview } = resolvePromptText(prompt, 'local', {}, { preview: true })!
    assert.deepEqual([read, plainText(preview!.text)], [text, text])
  }
})
