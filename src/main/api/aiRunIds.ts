import type { Request } from 'express'
import { currentClient } from '../storage/requestContext.ts'

/** The AI runs that the window names as the authors of a save. */
export type AiRunIds = { item?: string; newBlocks: Map<number, string> }

/**
 * Takes the AI runs off a body before its strict schema sees it. What an outside
 * client names is dropped: no agent may mark a save as the person's AI rewrite.
 */
export function takeAiRunIds(request: Request): AiRunIds {
  const { body } = request
  if (typeof body !== 'object' || body === null || Array.isArray(body)) {
    return { newBlocks: new Map() }
  }
  const { aiRunId, aiNewBlockRuns, ...rest } = body
  request.body = rest
  if (currentClient() !== 'renderer') return { newBlocks: new Map() }
  const item = typeof aiRunId === 'string' && aiRunId !== '' ? aiRunId : undefined
  return { item, newBlocks: newBlockRuns(aiNewBlockRuns) }
}

function newBlockRuns(listed: unknown): Map<number, string> {
  const runs = new Map<number, string>()
  for (const entry of Array.isArray(listed) ? listed : []) {
    const { index, runId } = entry ?? {}
    if (!Number.isInteger(index) || index < 0) continue
    if (typeof runId === 'string' && runId !== '') runs.set(index, runId)
  }
  return runs
}
