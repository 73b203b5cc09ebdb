/**
 * What a tool of the library is. Our own chat and outside AI apps use the same ones. A tool
 * reaches the library only through the API, with the rights of AI apps.
 */

import { z } from 'zod'
import { isPlainObject } from '../../isPlainObject.ts'
import { parseJson } from '../../json/parseJson.ts'
import { sameValue } from '../../saves/sameValue.ts'
import { InvalidPathSegmentError, isSafeId, MAX_ID_LENGTH, pathSegment } from '../../schemas/ids.ts'
import type { ApprovalChange } from '../chats.ts'
import { LIBRARY_ID_TEXT } from './notes.ts'

/** Takes a path below the API's base, and gives the parsed answer; nothing for an empty one. */
export type ApiRequest = (
  path: string,
  init?: { method: string; body?: string },
) => Promise<unknown>

/** Only the program for AI apps has it. */
export type ByteRequest = (
  path: string,
) => Promise<{ bytes: Uint8Array; header(name: string): string | null }>

/** What the model was told of an item before it made the call. */
export type Known = (id: string) => Readonly<Record<string, unknown>> | null

/** What the model gets; the note isn't part of the answer, but about it. */
export type ToolResult = { text: string; isError?: true; note?: string }

export type LibraryTool = {
  name: string
  description: string
  input: z.ZodObject
  access: 'read' | 'write'
  /** What its approval card says, where "Change block "Intro"" and the fields aren't enough. */
  card?(input: unknown, facts: CardFacts): ToolCard | Promise<ToolCard>
  /** The line about a finished call, where "Changed block "Intro"" isn't enough. */
  line?(input: unknown, result: unknown, done: string, known: Known): string
  run(input: unknown, request: ApiRequest, bytes?: ByteRequest): Promise<ToolResult>
}

/** What a call changes, in words for its card. */
export type CardFacts = {
  kind: string
  /** 'block "Intro"', or "a block" without a name that can be read. */
  item: string
  /** The name alone, in quotes. */
  name: string | null
  /** The item so far. */
  stored: Readonly<Record<string, unknown>> | null
  /** 'to folder "Drafts"', or "out of its folder". */
  to: string
  /** The library that the call speaks of: 'library "Design"'. */
  library: string
  /** ' in library "Design"'; empty where the person's own goes without saying. */
  place: string
  list(path: string): Promise<Readonly<Record<string, unknown>>[]>
  /** Which other prompts are made of any of these blocks and prompts; null for none. */
  usersOf(ids: readonly string[]): Promise<ApprovalChange | null>
}

export type ToolCard = {
  action: string
  /** Fields that the headline tells; one that it can't tell whole stands below it all the same. */
  tells?: readonly string[]
  /** The fields are those of something new, not of the item that the call names. */
  isNew?: boolean
  /** What stands on the card for a field in place of its value; null for nothing. */
  instead?: Readonly<Record<string, ApprovalChange | null>>
}

type Fields = Record<string, z.ZodType>
type InputOf<Input extends Fields | z.ZodObject> = Input extends z.ZodObject
  ? z.output<Input>
  : Input extends Fields
    ? z.output<z.ZodObject<Input>>
    : never

type Definition<Input extends Fields | z.ZodObject> = Omit<
  LibraryTool,
  'input' | 'run' | 'card' | 'line'
> & {
  /** Fields, or a whole object for a tool that looks at keys that it doesn't know. */
  input: Input
  card?(input: InputOf<Input>, facts: CardFacts): ToolCard | Promise<ToolCard>
  line?(input: InputOf<Input>, result: unknown, done: string, known: Known): string
  run(
    input: InputOf<Input>,
    request: ApiRequest,
    bytes: ByteRequest | undefined,
  ): Promise<ToolResult>
}

export function defineTool<Input extends Fields | z.ZodObject>(
  definition: Definition<Input>,
): LibraryTool {
  const { input } = definition
  // Whoever runs a tool has checked the input by its own schema.
  return {
    ...(definition as unknown as LibraryTool),
    input: input instanceof z.ZodObject ? input : z.object(input),
  }
}

/** What a model sent, with the fields that the tool doesn't know: `ToolCall` refuses them by name. */
export function checkInput(
  schema: z.ZodObject,
  input: unknown,
): { value: unknown } | { problem: string } {
  const given = asMeant(schema, input)
  const { data, error } = schema.loose().safeParse(given)
  return error ? { problem: inputProblem(schema, given, error) } : { value: data }
}

/**
 * Many models send every field, with null, "" or an empty list where they mean none, and small ones
 * write a number, a list or "null" as a text. What a field can't be is read as what it can.
 */
function asMeant(schema: z.ZodObject, input: unknown): unknown {
  if (!isPlainObject(input)) return input
  const meant = Object.entries(input).flatMap(([field, value]) => {
    const type = Object.hasOwn(schema.shape, field) ? schema.shape[field] : undefined
    if (!type) return [[field, value]]
    const takes = (other: unknown) => z.safeParse(type, other).success
    const canBeNone = takes(null)
    if (value === 'null' && canBeNone) return [[field, null]]
    // Where there may be none, "" is no folder's id.
    const isNoId = canBeNone && typeof value === 'string' && isEmpty(value)
    if (takes(value) && !isNoId) return [[field, value]]
    if (!isEmpty(value)) return [[field, otherReadings(value).find(takes) ?? value]]
    if (takes(undefined)) return []
    return [[field, canBeNone ? null : value]]
  })
  return Object.fromEntries(meant)
}

function otherReadings(value: unknown): unknown[] {
  if (typeof value === 'number') return [String(value)]
  if (typeof value !== 'string') return [[value]]
  const parsed = parseJson(value) ?? value
  // Nobody can tell whether "a, b" is one tag.
  if (value.includes(',')) return [parsed]
  // "Blocks" for "block"
  const word = value.toLowerCase().replace(/s$/, '')
  return [parsed, word, [value], [word]]
}

export function isEmpty(value: unknown): boolean {
  if (typeof value === 'string') return value.trim() === ''
  return value == null || sameValue(value, []) || sameValue(value, {})
}

/** Why an input doesn't fit, for a model. Where it left out an id, it is told that there may be none. */
function inputProblem(schema: z.ZodObject, input: unknown, error: z.ZodError): string {
  const given = isPlainObject(input) ? input : {}
  const missing = error.issues.flatMap(({ path: [field] }) => {
    const isField = typeof field === 'string' && Object.hasOwn(schema.shape, field)
    const canBeNull = isField && z.safeParse(schema.shape[field], null).success
    return canBeNull && given[field] === undefined ? [`Send ${field}: null for none.`] : []
  })
  return [z.prettifyError(error), ...missing].join('\n')
}

/** The API refused, or couldn't be reached: then the status is 0. */
export class LibraryToolError extends Error {
  readonly status: number

  constructor(status: number, message: string) {
    super(message)
    this.status = status
  }
}

/**
 * Changes take turns: some read an item before they write it, and would undo another one that
 * the model asked for in the same breath.
 */
let lastChange: Promise<unknown> = Promise.resolve()

/** Never fails: what goes wrong is told to the model. */
export function runLibraryTool(
  tool: LibraryTool,
  input: unknown,
  request: ApiRequest,
  bytes?: ByteRequest,
): Promise<ToolResult> {
  const run = () => resultOf(() => tool.run(input, request, bytes))
  if (tool.access === 'read') return run()
  const change = lastChange.then(run)
  lastChange = change
  return change
}

async function resultOf(run: () => Promise<ToolResult>): Promise<ToolResult> {
  try {
    return await run()
  } catch (error) {
    const isTold = error instanceof LibraryToolError || error instanceof InvalidPathSegmentError
    return refusal(isTold ? error.message : 'Unexpected error')
  }
}

export function textResult(value: unknown): ToolResult {
  return { text: typeof value === 'string' ? value : JSON.stringify(value, null, 2) }
}

export function refusal(text: string): ToolResult {
  return { text, isError: true }
}

export const idParam = z
  .string()
  .min(1)
  .max(MAX_ID_LENGTH)
  .refine((id) => isSafeId(id), 'Not a valid id')

export const libraryIdParam = idParam.optional().describe(LIBRARY_ID_TEXT)

export const entityTypeParam = z.enum(['block', 'prompt'])
type EntityType = z.infer<typeof entityTypeParam>

export function itemPath(entityType: EntityType, id: string): string {
  return `/${entityType === 'block' ? 'blocks' : 'prompts'}/${pathSegment(id)}`
}

export function inLibrary(path: string, libraryId: string | undefined): string {
  return libraryId === undefined ? path : `${path}?libraryId=${encodeURIComponent(libraryId)}`
}

export function sending(method: string, body?: unknown): { method: string; body?: string } {
  return { method, ...(body !== undefined && { body: JSON.stringify(body) }) }
}

/**
 * For tools that delete: the API is content when there is nothing to delete, and a model would believe
 * that something has gone.
 */
export async function assertListed(kind: 'folder' | 'variable', id: string, request: ApiRequest) {
  const items = await request(`/${kind}s`)
  if (!Array.isArray(items) || items.some((item) => item.id === id)) return
  throw new LibraryToolError(404, `${kind === 'folder' ? 'Folder' : 'Variable'} not found`)
}

/** A tool that makes one request and gives its answer. */
export async function answerOf(request: Promise<unknown>): Promise<ToolResult> {
  return textResult(await request)
}
