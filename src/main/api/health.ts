import { randomUUID } from 'node:crypto'
import type { ApiAnswers } from '../../shared/apiAnswers.ts'
import { LOCAL_RUNTIME_CREDIT, LOCAL_RUNTIME_TAG } from '../ai/localRuntime.ts'
import { currentSchemaVersion } from '../storage/database.ts'
import { APP_VERSION } from '../version.ts'

/** Tells this process's server from any other that may answer on the port. */
export const API_INSTANCE_ID = randomUUID()

export function health(): ApiAnswers['GET /health'] {
  return {
    status: 'ok',
    version: APP_VERSION,
    localModelRuntime: { ...LOCAL_RUNTIME_CREDIT, tag: LOCAL_RUNTIME_TAG },
    schemaVersion: currentSchemaVersion(),
    instanceId: API_INSTANCE_ID,
  }
}
