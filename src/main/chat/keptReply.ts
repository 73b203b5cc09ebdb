/**
 * Keeps a reply while it is written, and its end also where the disk was full: its words were paid
 * for, and a kill or an empty battery must not take them.
 */
import type { ChatMessage } from '../../shared/chat/chats.ts'
import { isDbOpen } from '../storage/database.ts'
import { diskProblem } from '../storage/diskProblems.ts'
import { type FinishedReply, finishAssistantMessage, keepReplyText } from './messages.ts'

const KEEP_EVERY_MS = 2000
const TRY_AGAIN_MS = 10_000

export class KeptReply {
  readonly #id: string
  readonly #text: () => string
  #kept = ''
  #timer: NodeJS.Timeout | null = null

  constructor(id: string, text: () => string) {
    this.#id = id
    this.#text = text
    // What is left of an earlier try would take the place of this one.
    unstored.delete(id)
  }

  /** There are new words. */
  readonly note = () => {
    if (!this.#timer) this.#keep()
  }

  finish(reply: FinishedReply): ChatMessage | null {
    if (this.#timer) clearTimeout(this.#timer)
    this.#timer = null
    try {
      return finishAssistantMessage(this.#id, reply)
    } catch (error) {
      unstored.set(this.#id, reply)
      tryAgainLater()
      throw diskProblem(error) ?? error
    }
  }

  #keep() {
    const text = this.#text()
    this.#timer = null
    if (text === this.#kept) return
    this.#kept = text
    this.#timer = setTimeout(() => this.#keep(), KEEP_EVERY_MS).unref()
    try {
      keepReplyText(this.#id, text)
    } catch {} // Its end tries again, and tells.
  }
}

/** Replies that have ended, by their message, while nothing could be written. */
const unstored = new Map<string, FinishedReply>()
let later: NodeJS.Timeout | null = null

/** For whoever reads chats: the disk may have room again. */
export function storeLeftReplies() {
  for (const [id, reply] of unstored) {
    try {
      finishAssistantMessage(id, reply)
      unstored.delete(id)
    } catch {
      return tryAgainLater()
    }
  }
}

function tryAgainLater() {
  if (later) return
  later = setTimeout(() => {
    later = null
    if (isDbOpen()) storeLeftReplies()
  }, TRY_AGAIN_MS)
  later.unref()
}
