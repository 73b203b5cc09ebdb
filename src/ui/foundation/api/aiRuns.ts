import { ask } from './ask.ts'

/** The AI run behind a new block of a blocks code, by the block's position in it. */
export interface NewBlockRun {
  index: number
  runId: string
}

const reports = new Set<Promise<unknown>>()

export async function setRunOutcome(id: string, outcome: 'accepted' | 'discarded') {
  const report = ask('POST /ai/runs/:id/outcome', { id }, { outcome })
  reports.add(report)
  try {
    return await report
  } finally {
    reports.delete(report)
  }
}

/**
 * Names the AI runs whose suggestions the person accepted for this save. It may not overtake the
 * report that they were accepted: the new version would say nothing of them.
 */
export async function withAiRuns<Body extends object>(
  body: Body,
  aiRunId?: string,
  newBlockRuns: NewBlockRun[] = [],
) {
  if (!aiRunId && newBlockRuns.length === 0) return body
  await Promise.allSettled(reports)
  return {
    ...body,
    ...(newBlockRuns.length > 0 && { aiNewBlockRuns: newBlockRuns }),
    ...(aiRunId && { aiRunId }),
  }
}
