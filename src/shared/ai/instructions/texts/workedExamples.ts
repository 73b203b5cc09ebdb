/**
 * The examples inside the texts. Each stands between a line `<example>` and a line
 * `</example>`, since a request that is too long for the local model drops
 * everything between such lines. Nothing else may stand there.
 */
import type { AiInstructionBlockType } from '../ids.ts'
import { unfold } from './unfold.ts'

/** A good block of each type. */
const AI_INSTRUCTION_EXAMPLES: Readonly<
  Record<AiInstructionBlockType, { name: string; content: string }>
> = {
  Role: {
    name: 'General business assistant',
    content: unfold(`
You are a capable, practical business assistant who helps a busy professional get work done. You read
  carefully, stay on the task and produce work that is ready to use with little editing. When
  something essential is missing, you say what it is instead of guessing.
`),
  },

  Task: {
    name: 'Summarize a document',
    content: unfold(`
Summarize the material for {{audience}}. Capture the main point, the supporting points and anything
  that needs a decision or an action.
`),
  },

  Context: {
    name: 'About my business',
    content: unfold(`
Here is some background about my business, so that your answers fit it.

- Business name: {{company name}}
- What we do: {{what we do}}
- Who we serve: {{customers}}
- Where we operate: {{location}}
`),
  },

  Format: {
    name: 'Summary then key points',
    content: unfold(`
Start with a summary of two or three sentences. Then list the key points as short bullets, the most
  important first. When a next step is clear, add a closing line that begins with **Next step:** and
  says what it is.
`),
  },

  Constraints: {
    name: 'Plain language',
    content: unfold(`
Write in plain language.

- Use short sentences and everyday words.
- Explain any technical term the first time it appears.
- Avoid jargon, buzzwords and filler.
`),
  },
}

/** A cloud model's text for a block type: what such a block does, then a good one. */
export function withExample(type: AiInstructionBlockType, guidance: string): string {
  return [
    guidance,
    `Here is a good ${type} block, to show the style. It is not the text to work on, and its {{…}} placeholders belong to it, not to your answer:`,
    `<example>\n${AI_INSTRUCTION_EXAMPLES[type].content}\n</example>`,
  ].join('\n\n')
}

/**
 * A small model learns more from a rough text beside its good rewrite. The
 * introduction stands inside the tags, so that none is left when the example goes.
 */
export function localExample(
  intro: string,
  draft: string,
  rewrite: string,
  labels: readonly [string, string] = ['Draft:', 'Rewrite:'],
): string {
  return ['<example>', intro, labels[0], draft, labels[1], rewrite, '</example>'].join('\n')
}

export function localBlockExample(type: AiInstructionBlockType, draft: string): string {
  const intro = `A rough ${type} block and a good rewrite of it:`
  return localExample(intro, draft, AI_INSTRUCTION_EXAMPLES[type].content)
}
