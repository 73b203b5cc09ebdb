import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Begun } from '../../../shared/schemas/began.ts'
import type { PromptPatch } from '../../../shared/schemas/prompts.ts'
import { openTestLibrary } from '../../storage/testLibrary.ts'
import { createPrompt, getPrompt, updatePrompt } from './prompts.ts'
import { getPromptVersions, restorePromptVersion } from './promptVersions.ts'

const AS_PROMPT = '\\*\\*Costs\\*\\* 2\\*3, *really*'
const AS_SKILL = '**Costs** 2*3, *really*'

/** The steps of a prompt's life, and the text that it has after each of them. */
function play(...steps: [change: Begun<PromptPatch> | 'restore the first', text: string][]) {
  const { id } = createPrompt({
    ...{ name: 'Costs', description: '', tags: [] },
    ...{ saveMode: 'static', staticText: AS_PROMPT },
  })
  for (const [change, text] of steps) {
    if (change === 'restore the first') restorePromptVersion(id, getPromptVersions(id).at(-1)!.id)
    else updatePrompt(id, change)
    assert.equal(getPrompt(id)?.staticText, text)
  }
}

test('a text says the same as a prompt and as a Skill', (t) => {
  openTestLibrary(t)
  play([{ kind: 'skill' }, AS_SKILL], [{ kind: 'prompt' }, AS_PROMPT])
  play([{ kind: 'skill', staticText: AS_PROMPT }, AS_SKILL])
  play(
    [{ kind: 'skill' }, AS_SKILL],
    [{ staticText: 'Less' }, 'Less'],
    ['restore the first', AS_SKILL],
  )
  play([{ kind: 'skill' }, AS_SKILL], [{ staticText: '2*3' }, '2*3'], [{ kind: 'prompt' }, '2\\*3'])
})

test('who writes on in a prompt that has become a Skill meanwhile, or the other way round, says the same', (t) => {
  openTestLibrary(t)
  const began = { kind: 'prompt', staticText: AS_PROMPT }
  const more = { kind: 'prompt', staticText: `${AS_PROMPT} \\_all\\_`, began } as const
  play([{ kind: 'skill' }, AS_SKILL], [more, `${AS_SKILL} _all_`])

  const begun = { kind: 'skill', staticText: AS_SKILL }
  const changed = { kind: 'skill', staticText: '4*5 __all__', began: begun } as const
  play(
    [{ kind: 'skill' }, AS_SKILL],
    [{ kind: 'prompt' }, AS_PROMPT],
    [changed, '4\\*5 \\_\\_all\\_\\_'],
  )
})
