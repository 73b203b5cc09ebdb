import type { AiRun } from '../../shared/ai/runs.ts'
import { logDiagnosticsEvent } from '../log/log.ts'

type AiRequestLine = Pick<AiRun, 'provider' | 'model' | 'target' | 'durationMs'> & {
  outcome: 'done' | 'stopped' | 'failed'
  /** Of a failure. */
  status?: number
}

/** One line for each request, without a word of what was sent or answered. */
export function logAiRequest(request: AiRequestLine) {
  const { provider, model, target, outcome, status, durationMs } = request
  const ended = status === undefined ? outcome : `${outcome}, HTTP ${status}`
  logDiagnosticsEvent(
    outcome === 'failed' ? 'warn' : 'info',
    'ai',
    `AI request: ${provider}, ${model}, for a ${target}, ${ended}, ${Math.round(durationMs)} ms`,
  )
}
