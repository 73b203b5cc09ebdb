import type { Entry } from '../bundle.ts'
import { markerOf } from './fields.ts'
import type { ImportTarget } from './kind.ts'

/** The run is only named when it comes along. */
export function markerColumns(version: Entry, { ids }: ImportTarget) {
  const marker = markerOf(version)
  return {
    ai_run_id: ids.find('aiRuns', marker?.runId),
    ai_provider: marker?.provider ?? null,
    ai_model: marker?.model ?? null,
  }
}
