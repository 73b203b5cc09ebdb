/** What a request to a model says, whoever answers it. */
import type { AiProviderId } from '../../shared/ai/providers.ts'
import type { ChatTurn } from '../../shared/chat/turns.ts'
import type { ReportedUsage } from '../library/aiRuns.ts'
import type { TimeoutHold } from './timeouts.ts'

export type GenerateRequest = {
  provider: AiProviderId
  /** Of no matter to the local model: there is only one. */
  model: string
  system: string
  maxTokens: number
  temperature?: number
  timeoutMs?: number
  /** Where the provider lets one say so: a rewrite needs little of it, and it costs time and money. */
  littleThinking?: boolean
  /** An answer without any text is no failure. */
  allowEmpty?: boolean
  /** An answer that ran out of room is a failure. */
  rejectCutOff?: boolean
  /** Ends the request; quitting does it too. */
  signal?: AbortSignal
} & ({ user: string } | { messages: readonly ChatTurn[] })

export type StreamRequest = GenerateRequest & {
  tools?: readonly ModelTool[]
  /** How often the model may go on after its tools have answered; 1 without it. */
  maxSteps?: number
  /** Asked before each step: the names of the tools to send, in this order. */
  activeTools?: () => string[]
  timeoutHold?: TimeoutHold
}

/**
 * Refused: all that it says is that it won't. The others but "whole" leave part of a text. A stopped
 * answer is whole, as far as its provider is concerned.
 */
export type AnswerEnd = 'whole' | 'outOfRoom' | 'filtered' | 'refused' | 'brokenOff'

export type GenerateResult = {
  text: string
  usage: ReportedUsage
  end: AnswerEnd
  /** It isn't whole. */
  cutOff: boolean
}

export type StreamResult = GenerateResult & {
  /** The caller's signal ended it; the text is what had come so far. */
  stopped: boolean
}

export type ModelTool = {
  name: string
  description: string
  /** The schema as it is sent; it may say less than `check` asks for. */
  json: Record<string, unknown>
  check(input: unknown): { value: unknown } | { problem: Error }
  /** The id differs from that of every other call of the same request. */
  run(value: unknown, callId: string): Promise<ToolAnswer>
  /** Anthropic reads such a tool only once an answer names it in `loads`. */
  deferred?: true
}

export type ToolAnswer = { text: string; isError?: true; loads?: readonly string[] }
