/** The tools of a message as its model reads them. */
import { z } from 'zod'
import { estimateJsonTokens, estimateTokens } from '../../ai/limits.ts'
import { LIBRARY_TOOLS } from '../tools/table.ts'
import type { LibraryTool } from '../tools/tool.ts'
import { chatToolDescription } from '../words/descriptions.ts'
import { chatToolInfo, GUIDE_TOOL } from '../words/toolInfo.ts'
import { compactToolJsonSchema, type JsonSchema } from './compactSchema.ts'
import { LOAD_TOOLS, loadToolsDescription } from './loading.ts'

export type OfferedTool = {
  name: string
  description: string
  /** Checks what the model sends; `json`, which it reads, may say less. */
  schema: z.ZodObject
  json: JsonSchema
  /** Of a tool of the library. */
  library?: LibraryTool
}

const guideInput = z.object({
  question: z
    .string()
    .min(1)
    .describe('The question about using Brindlewick, in the words the person used.'),
})
const loaderInput = z.object({
  names: z.array(z.string()).min(1).describe('Names of the tools to load, from the lists above.'),
})

/** The schemas take a while to make, and are the same for every message. */
const made = new Map<string, OfferedTool>()

export function offeredTool(name: string, local: boolean): OfferedTool {
  const key = `${local ? 'local' : 'cloud'} ${name}`
  const tool = made.get(key) ?? makeTool(name, local)
  made.set(key, tool)
  return tool
}

export function loaderTool(loadable: readonly string[]): OfferedTool {
  return cloudTool(LOAD_TOOLS, loadToolsDescription(loadable), loaderInput)
}

/** What the definition takes of the model's context. */
export function definitionTokens({ name, description, json }: OfferedTool, local: boolean): number {
  const sent = JSON.stringify({ name, description, input_schema: json })
  return local ? estimateTokens(sent) : estimateJsonTokens(sent)
}

function makeTool(name: string, local: boolean): OfferedTool {
  if (name === GUIDE_TOOL.name) {
    return local
      ? { name, description: GUIDE_TOOL.local, schema: guideInput, json: jsonSchemaOf(guideInput) }
      : cloudTool(name, GUIDE_TOOL.description, guideInput)
  }
  const library = LIBRARY_TOOLS.find((tool) => tool.name === name)
  if (!library) throw new Error(`there is no tool ${name}`)
  if (!local) {
    return { ...cloudTool(name, chatToolDescription(library), library.input), library }
  }
  const info = chatToolInfo(name)
  const json = jsonSchemaOf(narrowed(library.input, info?.localFields))
  return {
    name,
    description: info?.local ?? library.description,
    schema: library.input,
    json,
    library,
  }
}

function cloudTool(name: string, description: string, schema: z.ZodObject): OfferedTool {
  return { name, description, schema, json: compactToolJsonSchema(name, jsonSchemaOf(schema)) }
}

function narrowed(schema: z.ZodObject, fields: readonly string[] | undefined): z.ZodObject {
  if (!fields) return schema
  const known = fields.filter((field) => Object.hasOwn(schema.shape, field))
  return z.object(Object.fromEntries(known.map((field) => [field, schema.shape[field]])))
}

/** As a caller may send it: a field with a default can be left out. */
function jsonSchemaOf(schema: z.ZodObject): JsonSchema {
  return z.toJSONSchema(schema, { target: 'draft-7', io: 'input', unrepresentable: 'any' })
}
