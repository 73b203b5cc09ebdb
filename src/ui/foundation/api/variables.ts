/*
 * Reaches the back end for variables and for the values typed for them earlier. Most functions
 * only name a route and pass on its parameters and body; an update goes through `saveBegun`, which
 * is handed the request as a callback.
 */
import type { Begun } from '../../../shared/schemas/began.ts'
import type { VariableInput, VariablePatch } from '../../../shared/schemas/variables.ts'
import { saveBegun } from '../overtakenSaves.ts'
import { ask, askForNews } from './ask.ts'

export const variables = {
  /** With their uses, which take a look at every text. */
  getAll: () => ask('GET /variables'),
  news: (news: string) => askForNews('GET /variables?news', { news }),
  get: (id: string) => ask('GET /variables/:id', { id }),
  unresolvedNews: (news: string) => ask('GET /unresolved-variables?news', { news }),
  create: (input: VariableInput, libraryId: string) => ask('POST /variables', { libraryId }, input),
  // The inner `patch` hides the outer one: what is sent is what `saveBegun` hands to the callback,
  // not the begun change itself.
  update: (id: string, patch: Begun<VariablePatch>) =>
    saveBegun(patch, (patch) => ask('PATCH /variables/:id', { id }, patch)),
  delete: (id: string) => ask('DELETE /variables/:id', { id }),
}

/** What was typed before for variables that ask each time. */
export const rememberedValues = {
  /** The newest first. */
  async get(name: string): Promise<string[]> {
    // The answer wraps the list in an object; callers get the bare array.
    const { values } = await ask('GET /variables/runtime/history', { name })
    return values
  },
  remember: (entries: { name: string; value: string }[]) =>
    ask('POST /variables/runtime/history', {}, { entries }),
  forget: (name: string) => ask('DELETE /variables/runtime/history', { name }),
}
