import { z } from 'zod'
import type { Prompt } from '../../items.ts'
import type { PromptSetStepInfo } from '../../schemas/prompts.ts'
import { PROMPT_SET_HOW_TO_RUN, PROMPT_SET_MAX_STEPS } from '../../text/promptSets.ts'
import { stepsToSave, toolStepsSchema } from './handedBack.ts'
import { FULL_ACCESS, LIBRARY_ACCESS_NOTE } from './notes.ts'
import { promptSetStepOutput } from './promptOutput.ts'
import {
  type ApiRequest,
  answerOf,
  defineTool,
  idParam,
  inLibrary,
  itemPath,
  libraryIdParam,
  refusal,
  sending,
  textResult,
} from './tool.ts'

const NOT_A_PROMPT_SET =
  'This prompt is not a prompt set. Use get_prompt or resolve_prompt for an ordinary prompt.'
const PROMPT_SET_STEPS_ONE_WAY = 'Send the steps as promptIds or as steps, not both.'
const PROMPT_SET_STEPS_REQUIRED = 'A prompt set needs its steps: send promptIds or steps.'

const stepFields = {
  promptIds: z
    .array(idParam)
    .max(PROMPT_SET_MAX_STEPS)
    .optional()
    .describe(
      'The prompts to run, in order: up to 50 prompt ids. The same prompt may come twice. Each must be an ordinary prompt of the same library (not a Skill, a Markdown document or another set, and not archived). Every heading is on; use `steps` to choose.',
    ),
  steps: toolStepsSchema
    .optional()
    .describe(
      "Instead of `promptIds`: the steps in order, each { promptId, includeStep, includeName }. `includeStep` is the number and `includeName` the prompt's name in the step heading; both are true when left out, and false drops that part.",
    ),
}
const otherFields = {
  description: z.string().optional(),
  ...stepFields,
  tags: z.array(z.string()).optional(),
  folderId: z.string().nullable().optional(),
}

export const promptSetTools = [
  defineTool({
    name: 'get_prompt_set',
    description:
      'Get a prompt set: prompts saved to be run in order. The result has `id`, `name`, `description`, `steps` (each `step`, `promptId`, `name`, `description`, `kind`, and `includeStep` and `includeName`, whether the number and the name head its text; `missing`, `archived` or `unavailable` marks a step that does not run as usual, and an archived one still runs) and `howToRun`. Run the set by following `howToRun`: resolve each step with resolve_prompt and its `promptId`, in order. resolve_prompt on the set itself gives every step joined into one text.',
    input: { id: idParam },
    access: 'read',
    async run({ id }, request) {
      const set = await requirePromptSet(id, request)
      if (!set) return refusal(NOT_A_PROMPT_SET)
      const steps = await stepsOf(id, request)
      return textResult({
        id: set.id,
        name: set.name,
        description: set.description,
        steps: steps.map(promptSetStepOutput),
        howToRun: PROMPT_SET_HOW_TO_RUN,
      })
    },
  }),
  defineTool({
    name: 'create_prompt_set',
    description: `Save a new prompt set: prompts to be run in order, by id (\`promptIds\`, or \`steps\` to choose each step's heading). It goes into the personal library unless \`libraryId\` names another, and its prompts must be in that same library. ${LIBRARY_ACCESS_NOTE} ${FULL_ACCESS}`,
    input: { name: z.string().min(1), ...otherFields, libraryId: libraryIdParam },
    access: 'write',
    async run({ libraryId, promptIds, steps, description = '', tags = [], ...rest }, request) {
      if (promptIds && steps) return refusal(PROMPT_SET_STEPS_ONE_WAY)
      if (!promptIds && !steps) return refusal(PROMPT_SET_STEPS_REQUIRED)
      const set = {
        ...rest,
        ...(steps ? { promptSteps: stepsToSave(steps) } : { promptIds }),
        description,
        tags,
        saveMode: 'dynamic',
        format: 'set',
      }
      return answerOf(request(inLibrary('/prompts', libraryId), sending('POST', set)))
    },
  }),
  defineTool({
    name: 'update_prompt_set',
    description: `Change a prompt set: its name, description, tags, folder, or its steps (\`promptIds\`, or \`steps\` to choose each step heading; the whole list in order). Only the fields you send change. ${FULL_ACCESS}`,
    input: { id: idParam, name: z.string().min(1).optional(), ...otherFields },
    access: 'write',
    async run({ id, steps, ...patch }, request) {
      if (patch.promptIds && steps) return refusal(PROMPT_SET_STEPS_ONE_WAY)
      const set = await requirePromptSet(id, request)
      if (!set) return refusal(NOT_A_PROMPT_SET)
      const promptSteps = steps && stepsToSave(steps, await stepsOf(id, request))
      return answerOf(request(itemPath('prompt', id), sending('PATCH', { ...patch, promptSteps })))
    },
  }),
]

async function stepsOf(id: string, request: ApiRequest): Promise<PromptSetStepInfo[]> {
  return (await request(`${itemPath('prompt', id)}/steps`)) as PromptSetStepInfo[]
}

async function requirePromptSet(id: string, request: ApiRequest): Promise<Prompt | null> {
  const prompt = (await request(itemPath('prompt', id))) as Prompt
  return prompt.format === 'set' ? prompt : null
}
