/**
 * Saves that others were quicker than. Nothing of such a save is stored, and nothing that was typed
 * goes: the person reads what both have written, and chooses.
 */
import { AppError } from '../../shared/errors.ts'
import { leaveOvertaken, type Overtaken, replaceOvertaken } from '../../shared/saves/overtaken.ts'
import type { Begun } from '../../shared/schemas/began.ts'
import { ApiError } from './api/request.ts'

/** What the person is asked about a save. */
export type SaveQuestion =
  | { about: 'changed'; save: Begun<object>; overtaken: Overtaken }
  /** Its item has gone to this library meanwhile, whose members will read it. */
  | { about: 'moved'; libraryId: string }

/** `replace`: saves what the person wrote; `leave`: all but that. */
export type SaveAnswer = 'replace' | 'leave' | 'goBack'

interface Asked {
  question: SaveQuestion
  answer: (answer: SaveAnswer) => void
}

let asked: Asked | null = null
const listeners = new Set<() => void>()

/** Sends a change of a stored item, until nobody has been quicker or the person goes back to it. */
export async function saveBegun<Patch extends object, Saved>(
  save: Begun<Patch>,
  send: (save: Begun<Patch>) => Promise<Saved>,
): Promise<Saved> {
  try {
    return await send(save)
  } catch (error) {
    const question = questionOf(error, save)
    if (!question) throw error
    const answer = await ask(question)
    // An empty sentence: the person knows why.
    if (answer === 'goBack') throw new AppError(409, '')
    return saveBegun(answeredSave(save, question, answer), send)
  }
}

export function askedSave(): Asked | null {
  return asked
}

export function onAskedSave(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

function questionOf(error: unknown, save: Begun<object>): SaveQuestion | null {
  if (!(error instanceof ApiError) || !save.began) return null
  const { code, details = {} } = error
  if (code === 'MOVED_MEANWHILE') return { about: 'moved', libraryId: String(details.libraryId) }
  if (code !== 'CHANGED_MEANWHILE') return null
  return { about: 'changed', save, overtaken: details.stored as Overtaken }
}

function answeredSave<Patch extends object>(
  save: Begun<Patch>,
  question: SaveQuestion,
  answer: SaveAnswer,
): Begun<Patch> {
  if (question.about === 'moved') return replaceOvertaken(save, { libraryId: question.libraryId })
  const settle = answer === 'replace' ? replaceOvertaken : leaveOvertaken
  return settle(save, question.overtaken)
}

function ask(question: SaveQuestion): Promise<SaveAnswer> {
  // Two saves can't be asked about at once: the first stays unsaved, and on the screen.
  asked?.answer('goBack')
  return new Promise((resolve) => {
    const answer = (given: SaveAnswer) => {
      show(null)
      resolve(given)
    }
    show({ question, answer })
  })
}

function show(next: Asked | null) {
  asked = next
  for (const listener of listeners) listener()
}
