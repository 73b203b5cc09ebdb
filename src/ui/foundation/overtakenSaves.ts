/**
 * Saves that others were quicker than. Nothing of such a save is stored, and nothing that was typed
 * goes: the person reads what both have written, and chooses.
 */
import { AppError } from '../../shared/errors.ts'
import { type EntityType, type LibraryFields, PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import { leaveOvertaken, type Overtaken, replaceOvertaken } from '../../shared/saves/overtaken.ts'
import type { Begun } from '../../shared/schemas/began.ts'
import { ask } from './api/ask.ts'
import { ApiError } from './api/request.ts'
import { isItemGone } from './api/whatIsGone.ts'

interface DeletableItem {
  entityType: EntityType
  id: string
}

/** What the person is asked about a save. */
export type SaveQuestion =
  | {
      about: 'changed'
      save: Begun<object>
      overtaken: Overtaken
      item: DeletableItem | null
      /** The item as it is stored now, which says who was quicker. */
      stored?: ChangedItem | undefined
    }
  /** Its item has gone to this library meanwhile, whose members will read it. */
  | { about: 'moved'; libraryId: string }
  /** It can be brought back. */
  | { about: 'deleted'; item: DeletableItem }

type ChangedItem = LibraryFields & { libraryId: string }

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
  /** Where it isn't gone for good once it is deleted. */
  item: DeletableItem | null = null,
): Promise<Saved> {
  try {
    return await send(save)
  } catch (error) {
    const question = save.began ? questionOf(error, save, item) : null
    if (!question) throw error
    if (question.about === 'deleted' && !(await canBringBack(question.item))) throw error
    // Nobody else reads what has come to the person's own library.
    const isOwn = question.about === 'moved' && question.libraryId === PERSONAL_LIBRARY_ID
    if (question.about === 'changed' && item) question.stored = await readChanged(item)
    const answer = isOwn ? 'replace' : await askPerson(question)
    if (question.about === 'deleted') {
      if (answer === 'goBack') throw error
      await bringBack(question.item, error)
      return saveBegun(save, send, item)
    }
    // An empty sentence: the person knows why.
    if (answer === 'goBack') throw new AppError(409, '')
    return saveBegun(answeredSave(save, question, answer), send, item)
  }
}

export function askedSave(): Asked | null {
  return asked
}

export function onAskedSave(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

function questionOf(
  error: unknown,
  save: Begun<object>,
  item: DeletableItem | null,
): SaveQuestion | null {
  if (item && isItemGone(error)) return { about: 'deleted', item }
  if (!(error instanceof ApiError)) return null
  const { code, details = {} } = error
  if (code === 'MOVED_MEANWHILE') return { about: 'moved', libraryId: String(details.libraryId) }
  if (code !== 'CHANGED_MEANWHILE') return null
  return { about: 'changed', save, overtaken: details.stored as Overtaken, item }
}

/** Without an answer, the question does without the name. */
async function readChanged({ entityType, id }: DeletableItem): Promise<ChangedItem | undefined> {
  const reading =
    entityType === 'block' ? ask('GET /blocks/:id', { id }) : ask('GET /prompts/:id', { id })
  return reading.catch(() => undefined)
}

/** In a team's library, only an owner can. */
async function canBringBack({ entityType, id }: DeletableItem): Promise<boolean> {
  const [deleted, libraries] = await Promise.all([
    ask('GET /recently-deleted'),
    ask('GET /libraries'),
  ])
  const item = deleted.find((item) => item.entityType === entityType && item.id === id)
  return libraries.some((library) => library.id === item?.libraryId && library.role === 'owner')
}

async function bringBack({ entityType, id }: DeletableItem, otherwise: unknown) {
  try {
    await ask('POST /recently-deleted/:entityType/:id/restore', { entityType, id })
  } catch (error) {
    const isGoneForGood = error instanceof ApiError && error.message.endsWith('not found')
    throw isGoneForGood ? otherwise : error
  }
}

function answeredSave<Patch extends object>(
  save: Begun<Patch>,
  question: Exclude<SaveQuestion, { about: 'deleted' }>,
  answer: SaveAnswer,
): Begun<Patch> {
  if (question.about === 'moved') return replaceOvertaken(save, { libraryId: question.libraryId })
  const settle = answer === 'replace' ? replaceOvertaken : leaveOvertaken
  return settle(save, question.overtaken)
}

function askPerson(question: SaveQuestion): Promise<SaveAnswer> {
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
