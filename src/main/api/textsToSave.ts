import type { SavesFromAi } from '../library/textsFromAi.ts'
import { readAside } from '../reading/readers.ts'
import { type ReadArguments, writeRead } from '../reading/reads.ts'
import { isAiAppRequest } from '../storage/requestContext.ts'

type Known<Args> = Args extends [unknown, ...infer Rest] ? Rest : never

/** What a request saves, as it is to be stored. `known` tells of the item if it is there already. */
export async function toSave<
  Kind extends keyof SavesFromAi,
  Save extends Parameters<SavesFromAi[Kind]>[0],
>(kind: Kind, save: Save, ...known: Known<Parameters<SavesFromAi[Kind]>>): Promise<Save> {
  if (!isAiAppRequest()) return save
  const args: ReadArguments<'textsFromAi'> = [kind, save, ...known]
  // What may be copied is looked for in all texts of the library.
  const isLong = /\\\\|&/.test(JSON.stringify(save))
  const { signal } = new AbortController()
  const read = isLong ? readAside('textsFromAi', args, signal) : writeRead('textsFromAi', args)
  const pieces = await Array.fromAsync<string | Uint8Array>(read)
  return JSON.parse(Buffer.concat(pieces.map((piece) => Buffer.from(piece))).toString())
}
