/** The AI run behind a new block of a blocks code, by the block's position in it. */
export interface NewBlockRun {
  index: number
  runId: string
}

/** Names the AI run whose suggestion the person accepted for this save. */
export function withAiRun<Body extends object>(body: Body, aiRunId?: string) {
  return aiRunId ? { ...body, aiRunId } : body
}

export function withNewBlockRuns<Body extends object>(body: Body, runs: NewBlockRun[]) {
  return runs.length > 0 ? { ...body, aiNewBlockRuns: runs } : body
}
