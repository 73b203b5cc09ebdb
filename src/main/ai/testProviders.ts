/** Sets every provider up, each with the same stand-in for its server. */
import type { TestContext } from 'node:test'
import { type ModelServer, startModelServer } from '../../../tests/support/modelServer.ts'
import { KEYED_AI_PROVIDER_IDS } from '../../shared/ai/providers.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import { apiAddressEnv } from './providers/clients.ts'
import { setAiBaseUrl, setAiKey } from './providers/keys.ts'

export const TEST_KEY = 'sk-test-0123456789-abcdef'

/** In a library of its own. */
export async function openTestProviders(t: TestContext): Promise<ModelServer> {
  openTestLibrary(t)
  return setUpTestProviders(t)
}

/** In the library that is open. */
export async function setUpTestProviders(t: TestContext): Promise<ModelServer> {
  const server = await startModelServer()
  t.after(() => server.close())
  for (const provider of KEYED_AI_PROVIDER_IDS) {
    setAiKey(provider, TEST_KEY)
    process.env[apiAddressEnv(provider)] = server.address
  }
  setAiBaseUrl(server.address)
  return server
}
