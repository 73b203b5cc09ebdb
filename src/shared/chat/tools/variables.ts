import { textsOf } from '../../json/textsOf.ts'
import { sameValue } from '../../saves/sameValue.ts'
import { pathSegment } from '../../schemas/ids.ts'
import { VariableInputSchema, VariablePatchSchema } from '../../schemas/variables.ts'
import { argumentsOf, givenText } from '../words/arguments.ts'
import { FULL_ACCESS, FULL_EXTERNAL_ACCESS, LIST_LIBRARY_NOTE } from './notes.ts'
import {
  answerOf,
  assertListed,
  defineTool,
  idParam,
  isEmpty,
  type Known,
  sending,
  textResult,
} from './tool.ts'

export const variableTools = [
  defineTool({
    name: 'list_variables',
    description: `List all variables (\`id\`, \`name\`, \`value\`, \`description\`, \`runtime\`, \`hasDefault\`, \`hasChoices\`, \`choices\`, \`choiceLabels\`, \`choicesOnly\`) usable as \`{{name}}\` in blocks and prompts, in every library you can see. \`runtime\` true asks for the value each time (see resolve_prompt); \`value\` is then the default, used only with \`hasDefault\`. With \`hasChoices\` the value is picked from \`choices\` (the default being one of them); \`choicesOnly\` allows only those, else another value may be typed. \`choiceLabels\` gives a label per value in the same order (empty for none), such as Prod for an address, to help pick; the value is what is used. Each variable carries \`usedBy\`: every block, prompt and Markdown document whose text uses it, archived ones included with \`archived\` true, each with \`entityType\`, \`id\`, \`name\`, \`libraryId\` and for a prompt its \`kind\` (static, dynamic or markdown); a dynamic prompt uses a variable through its blocks, named in \`viaBlocks\`. Use this tool to find out where a variable is used.${LIST_LIBRARY_NOTE}`,
    input: {},
    access: 'read',
    run: (_input, request) => answerOf(request('/variables')),
  }),
  defineTool({
    name: 'create_variable',
    description: `Create a variable, used in text as \`{{name}}\` (the name may hold spaces). A value may refer to another variable for compound values. \`runtime\` true asks for the value each time it is used, and \`hasDefault\` true offers \`value\` as the default answer (both false by default: a fixed value). For a runtime variable picked from a list, set \`hasChoices\` true and \`choices\` (the values in order; each is trimmed, and blank or repeated values are dropped) and, to allow only those, \`choicesOnly\` true. \`choiceLabels\` gives each value a label shown beside it when picking, in the same order (empty for none, at most 100 characters each); only the value is ever inserted. With a list, a default must be one of \`choices\`. It always goes into the personal library. ${FULL_ACCESS}`,
    input: VariableInputSchema.shape,
    access: 'write',
    run: (variable, request) => answerOf(request('/variables', sending('POST', variable))),
  }),
  defineTool({
    name: 'update_variable',
    description: `Rename a variable (texts keep the old name: search for \`{{old name}}\`, and change it there, too) or change its value, description, \`runtime\` (ask each time) or \`hasDefault\` (offer \`value\` as the default), and its list: \`hasChoices\`, \`choices\`, \`choicesOnly\` and \`choiceLabels\` (one label per value in the same order, empty for none; only the value is ever inserted). Leave \`choiceLabels\` out to keep the labels: each value you send keeps its own label, and a new value has none. With a list, a default must be one of \`choices\`. Switching \`runtime\` keeps the value, and turning \`hasChoices\` off keeps \`choices\`. ${FULL_EXTERNAL_ACCESS}`,
    input: { id: idParam, ...VariablePatchSchema.shape },
    access: 'write',
    line: lineWithFormer,
    run: ({ id, ...patch }, request) =>
      answerOf(request(`/variables/${pathSegment(id)}`, sending('PATCH', patch))),
  }),
  defineTool({
    name: 'delete_variable',
    description: `Delete a variable by id. Any {{name}} references left in blocks or prompts will show up as an undefined variable rather than being removed automatically. ${FULL_EXTERNAL_ACCESS}`,
    input: { id: idParam },
    access: 'write',
    line: lineWithFormer,
    async run({ id }, request) {
      await assertListed('variable', id, request)
      await request(`/variables/${pathSegment(id)}`, sending('DELETE'))
      return textResult(`Variable ${id} deleted.`)
    },
  }),
]

/** Variables have no history: whoever wants the old value or list back finds it in the line. */
function lineWithFormer({ id }: { id: string }, result: unknown, done: string, known: Known) {
  const [before, now] = [argumentsOf(known(id)), argumentsOf(result)]
  const name = givenText(now.name ?? before.name)
  const former = Object.entries({ value: 'It was', choices: 'Its list was' })
    .filter(([field]) => !isEmpty(before[field]) && !sameValue(before[field], now[field]))
    .map(([field, words]) => `${words}: ${textsOf([before[field]].flat()).join('\n')}`)
  return [name === null ? done : `${done} "${name}"`, ...former].join('. ')
}
