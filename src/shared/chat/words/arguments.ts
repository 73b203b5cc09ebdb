import { isPlainObject } from '../../isPlainObject.ts'

/** What a model gave a tool. It may be anything, and reads as missing where it makes no sense. */
export type ToolArguments = Record<string, unknown>

export function argumentsOf(input: unknown): ToolArguments {
  return isPlainObject(input) ? input : {}
}

/** A text that says something. */
export function givenText(value: unknown): string | null {
  return typeof value === 'string' && value.trim() !== '' ? value : null
}

/** What a search was for, behind the words that there was one. */
export function searchedFor(words: unknown): string {
  const given = givenText(words)
  return given ? ` for "${given.trim()}"` : ''
}
