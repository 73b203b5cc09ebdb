/** What the model server publishes: a catalogue of the models on offer, and a manifest for each. */

import { z } from 'zod'
import { MODEL_SERVER } from '../../../shared/addresses.ts'
import type { LocalModelOffer, LocalModelTier } from '../../../shared/ai/localModel.ts'
import { ModelNameSchema } from '../../../shared/ai/modelNames.ts'
import { readJsonAnswer } from '../../http.ts'
import { describeNetworkError, LocalModelError, MODEL_MESSAGES } from './localModelError.ts'
import { checkContextSize, checkServerArgs } from './modelSettings.ts'

const MANIFEST_TIMEOUT_MS = 15_000
const MAX_CATALOG_MODELS = 10
const MAX_MODEL_PARTS = 32

export type ModelCatalogEntry = {
  name: string
  displayName: string
  tier: LocalModelTier
  default?: boolean | undefined
  manifestUrl: string
  bytes: number
  requirements: Partial<Record<string, LocalModelOffer['requirements']>> & {
    default: LocalModelOffer['requirements']
  }
  /** Offered when no catalogue can be read. */
  builtIn?: true
}

const requirementsSchema = z.object({
  minRamGb: z.number().positive(),
  minVramGb: z.number().positive().optional(),
})
/**
 * A whole number from 1 up, so sums of part sizes stay exact and no file is empty.
 */
const sizeSchema = z.int().min(1)
/**
 * Brought to lower case, so that a digest written in capitals equals the same one in Node's hex
 * output.
 */
const digestSchema = z
  .string()
  .regex(/^[0-9a-f]{64}$/i)
  .transform((digest) => digest.toLowerCase())
/**
 * The pattern admits web addresses only, as parsing alone would accept other schemes too.
 */
const webUrlSchema = z
  .string()
  .regex(/^https?:\/\//i)
  .refine(URL.canParse)
const fileSchema = z.string().min(1).max(500)

/**
 * Made for each read, since the rule for manifest addresses depends on where the catalogue comes
 * from.
 */
function catalogSchemaFor(allowLoopback: boolean) {
  const entrySchema = z.object({
    name: ModelNameSchema,
    displayName: z.string().min(1).max(200),
    tier: z.enum(['standard', 'large']),
    default: z.boolean().optional(),
    manifestUrl: z
      .string()
      .max(500)
      .refine((url) => isModelServerUrl(url) || (allowLoopback && isLoopbackUrl(url))),
    bytes: sizeSchema,
    requirements: z.object({
      default: requirementsSchema,
      darwin: requirementsSchema.optional(),
      win32: requirementsSchema.optional(),
      linux: requirementsSchema.optional(),
    }),
  })
  // Exactly one default and no name twice, because models are looked up by name or by being the
  // default. One bad entry refuses the whole list.
  return z
    .object({ version: z.literal(1), models: z.array(entrySchema).min(1).max(MAX_CATALOG_MODELS) })
    .refine(({ models }) => models.filter((model) => model.default).length === 1)
    .refine(({ models }) => new Set(models.map(({ name }) => name)).size === models.length)
}

/**
 * Server arguments and context size are judged by the same functions that modelSettings exports.
 * Where parts are given, their sizes must add up to the whole: 3 and 2 fit a model of 5 bytes, 3
 * and 1 don't.
 */
const LocalModelManifestSchema = z
  .object({
    name: ModelNameSchema,
    version: z.int().min(1),
    file: fileSchema,
    bytes: sizeSchema,
    sha256: digestSchema,
    licence: z.string().min(1).max(200),
    licenceUrl: webUrlSchema,
    minRamGb: z.number().positive(),
    minVramGb: z.number().positive().optional(),
    minRamGbCpuOnly: z.number().positive().optional(),
    minPhysicalCoresCpuOnly: z.int().min(1).optional(),
    contextSize: z.int().refine((size) => passes(() => checkContextSize(size))),
    displayName: z.string().min(1).max(200),
    sourceUrl: webUrlSchema,
    serverArgs: z
      .array(z.string().max(1000))
      .max(100)
      .refine((args) => passes(() => checkServerArgs(args)))
      .optional(),
    toolLevel: z.enum(['small', 'large']).optional(),
    runtime: z.enum(['processor', 'graphics']).optional(),
    parts: z
      .array(z.object({ file: fileSchema, bytes: sizeSchema, sha256: digestSchema }))
      .min(1)
      .max(MAX_MODEL_PARTS)
      .optional(),
  })
  .refine(
    ({ bytes, parts }) => !parts || parts.reduce((sum, part) => sum + part.bytes, 0) === bytes,
  )
export type LocalModelManifest = z.infer<typeof LocalModelManifestSchema>

/** Null: no catalogue is read, only the built-in model is on offer. */
export type CatalogLocation = { url: string; allowLoopback: boolean }

export async function fetchCatalog(
  fetcher: typeof fetch,
  { url, allowLoopback }: CatalogLocation,
): Promise<ModelCatalogEntry[]> {
  const document = await fetchJsonFile(fetcher, url)
  const catalog = catalogSchemaFor(allowLoopback).safeParse(document)
  if (!catalog.success) throw badManifest()
  return catalog.data.models
}

export async function fetchManifest(
  fetcher: typeof fetch,
  manifestUrl: string,
): Promise<LocalModelManifest> {
  const document = await fetchJsonFile(fetcher, manifestUrl)
  const manifest = LocalModelManifestSchema.safeParse(document)
  if (!manifest.success) throw badManifest()
  // The manifest has a file of its own, so it is checked in one list with its parts.
  const files = [manifest.data, ...(manifest.data.parts ?? [])]
  // Tested here so that modelFileUrl can't throw later in the middle of a download.
  if (!files.every(({ file }) => URL.canParse(file, manifestUrl))) throw badManifest()
  return manifest.data
}

/** A bare name lies beside the manifest; a full address stands as it is. */
export function modelFileUrl({ file }: { file: string }, manifestUrl: string): string {
  // With a manifest at /a/v1/manifest.json, 'm.gguf' becomes /a/v1/m.gguf on the same server.
  return new URL(file, manifestUrl).href
}

export function requirementsForPlatform(
  requirements: ModelCatalogEntry['requirements'],
): LocalModelOffer['requirements'] {
  // A platform without an entry of its own takes the default, and its figures replace the
  // default's instead of being merged with them.
  const { minRamGb, minVramGb } = requirements[process.platform] ?? requirements.default
  return { minRamGb, ...(minVramGb !== undefined && { minVramGb }) }
}

async function fetchJsonFile(fetcher: typeof fetch, url: string): Promise<unknown> {
  // One limit for the request and for reading the answer, not 15 seconds for each.
  const limit = AbortSignal.timeout(MANIFEST_TIMEOUT_MS)
  let response: Response
  try {
    response = await fetcher(url, { signal: limit })
  } catch (error) {
    // Running out of time counts as offline; other failures are told apart by their text.
    throw unreachable(limit.aborted ? MODEL_MESSAGES.offline : describeNetworkError(error))
  }
  if (!response.ok) {
    // The body isn't wanted, and cancelling it lets go of the connection.
    await response.body?.cancel()
    throw unreachable(MODEL_MESSAGES.blocked)
  }
  try {
    return await readJsonAnswer(response)
  } catch {
    // Reading fails for two reasons: time ran out under way, or the content is no usable JSON.
    // Only the second is the manifest's fault.
    throw limit.aborted ? unreachable(MODEL_MESSAGES.offline) : badManifest()
  }
}

const unreachable = (message: string) => new LocalModelError(502, message)
const badManifest = () => new LocalModelError(502, MODEL_MESSAGES.badManifest)

/** Judges the address as written: a parsed one no longer shows a usual port. */
function isModelServerUrl(url: string): boolean {
  // The text up to the first slash, question mark, hash or backslash must equal the host. A name
  // and password before it or a written port 443 therefore refuses the address, though parsing
  // would hide that port.
  const [, authority] = /^https:\/\/([^/?#\\]*)/i.exec(url) ?? []
  return URL.canParse(url) && authority?.toLowerCase() === new URL(MODEL_SERVER).host
}

function isLoopbackUrl(url: string): boolean {
  if (!URL.canParse(url)) return false
  const { protocol, hostname, username, password } = new URL(url)
  const isHere = hostname === '127.0.0.1' || hostname === 'localhost'
  // Plain http on any port is accepted, but no name or password in the address.
  return protocol === 'http:' && isHere && username === '' && password === ''
}

/**
 * Turns a check that throws into the yes or no that a schema's refine needs.
 */
function passes(check: () => unknown): boolean {
  try {
    check()
    return true
  } catch {
    return false
  }
}
