/**
 * The inputs of the tools as cloud models read them: shorter, without fields that a chat
 * needs not. What a model sends is still checked by the tool's full schema.
 */
import { isPlainObject } from '../../isPlainObject.ts'
import { MAX_ID_LENGTH } from '../../schemas/ids.ts'

export type JsonSchema = Record<string, unknown>

const PROMPT_IDS =
  'Prompt ids in order (up to 50; one may come twice): ordinary prompts of the same library.'

const FIELD_TEXTS: Readonly<Record<string, string>> = {
  libraryId: 'Library to create it in (id from list_libraries). Omit for the personal library.',
  category: 'A label, such as "User Prompt"; "" for none.',
  kind: 'prompt or skill.',
}
const TOOL_FIELD_TEXTS: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  create_prompt: { format: '"markdown" for a Markdown document; omit for an ordinary prompt.' },
  move_to_library: { libraryId: 'Id of the library to move it to.' },
  save_skill: { skillMd: 'The whole SKILL.md.' },
  update_skill: { skillMd: 'The whole SKILL.md.' },
  create_prompt_set: { promptIds: PROMPT_IDS },
  update_prompt_set: { promptIds: PROMPT_IDS },
}

const SKILL_FIELD = {
  skill: {
    type: ['object', 'null'],
    description:
      'Skill details for a Skill: name, and optionally license, compatibility, metadata (text to text), allowedTools. null removes them.',
  },
}
const STEPS_FIELD = {
  steps: {
    type: 'array',
    items: { type: 'object' },
    description:
      'promptIds with heading choices: {promptId, includeStep?, includeName?}; false drops that part.',
  },
}
const REPLACED_FIELDS: Readonly<Record<string, JsonSchema>> = {
  create_prompt: SKILL_FIELD,
  update_prompt: SKILL_FIELD,
  create_prompt_from_code: SKILL_FIELD,
  update_prompt_from_code: SKILL_FIELD,
  create_prompt_set: STEPS_FIELD,
  update_prompt_set: STEPS_FIELD,
}

const OMITTED_FIELDS: Readonly<Record<string, readonly string[]>> = {
  create_expected_output: ['attachment'],
  create_prompt: ['files', 'promptIds', 'promptSteps', 'promptType', 'kind'],
  update_prompt: ['files', 'promptIds', 'promptSteps', 'promptType'],
  create_prompt_from_code: ['files', 'promptType'],
  update_prompt_from_code: ['files', 'promptType'],
  search: ['promptType', 'kind'],
  save_skill: ['files'],
  update_skill: ['files'],
}

export function compactToolJsonSchema(tool: string, schema: JsonSchema): JsonSchema {
  const compact = compactNode(schema, { ...FIELD_TEXTS, ...TOOL_FIELD_TEXTS[tool] })
  const given = isPlainObject(compact.properties) ? compact.properties : {}
  const omitted = OMITTED_FIELDS[tool] ?? []
  const properties: JsonSchema = {}
  for (const [field, node] of Object.entries(given)) {
    if (!omitted.includes(field)) properties[field] = REPLACED_FIELDS[tool]?.[field] ?? node
  }
  const { required } = compact
  return {
    ...compact,
    properties,
    ...(Array.isArray(required) && {
      required: required.filter((field) => !omitted.includes(field)),
    }),
  }
}

/** The texts are for the fields of this node only. */
function compactNode(given: JsonSchema, texts: Readonly<Record<string, string>> = {}): JsonSchema {
  const kept = Object.entries(mergeNullable(given)).filter(([name, value]) => !isNoise(name, value))
  return Object.fromEntries(
    kept.map(([name, value]) => [
      name,
      name === 'properties' && isPlainObject(value)
        ? compactFields(value, texts)
        : compactValue(value),
    ]),
  )
}

function compactFields(
  fields: JsonSchema,
  texts: Readonly<Record<string, string>>,
): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(fields).map(([field, node]) => {
      const compact = compactValue(node)
      const description = texts[field]
      const isWorded = description !== undefined && isPlainObject(compact)
      return [field, isWorded ? { ...compact, description } : compact]
    }),
  )
}

function compactValue(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(compactValue)
  return isPlainObject(value) ? compactNode(value) : value
}

function isNoise(name: string, value: unknown): boolean {
  switch (name) {
    case '$schema':
    case 'additionalProperties':
      return true
    case 'maxLength':
      return value === MAX_ID_LENGTH
    case 'minLength':
      return value === 1
    case 'minimum':
    case 'maximum':
      return typeof value === 'number' && Math.abs(value) === Number.MAX_SAFE_INTEGER
  }
  return false
}

/** Writes "a text, or null" in one type instead of two branches. */
function mergeNullable(node: JsonSchema): JsonSchema {
  const { anyOf, ...own } = node
  if (!Array.isArray(anyOf) || anyOf.length !== 2) return node
  const isNull = (branch: unknown) =>
    isPlainObject(branch) && branch.type === 'null' && Object.keys(branch).length === 1
  const other = anyOf.find((branch) => !isNull(branch))
  if (!anyOf.some(isNull) || !isPlainObject(other) || typeof other.type !== 'string') return node
  return { ...other, ...own, type: [other.type, 'null'] }
}
