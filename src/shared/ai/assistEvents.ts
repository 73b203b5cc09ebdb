import type { RunTimings } from './localModel.ts'
import type { AiProviderId } from './providers.ts'

/** Who writes an answer. */
export type Answering = { provider: AiProviderId; model: string }

export type AiAssistReply = Answering & {
  text: string
  /** Variables and comments of the sent text that the answer lost; absent when there are none. */
  missingTokens?: string[]
  runId: string
}

/**
 * What a streamed AI assist answer sends: the start, the text piece by piece, then how it
 * ended. One that the person stopped ends after the last piece.
 */
export type AssistStreamEvent =
  | ({ type: 'start'; runId: string } & Answering)
  | { type: 'delta'; text: string }
  // cutOff: the text is just the beginning of what was to come.
  | ({ type: 'done'; cutOff?: true; cutOffBy?: 'room' | 'filter' } & AiAssistReply & RunTimings)
  // isRefusal: what came of the text says only that there will be none.
  | { type: 'error'; status: number; message: string; isRefusal?: true }
