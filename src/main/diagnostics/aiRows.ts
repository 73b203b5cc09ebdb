/*
 * Turns the state of the AI settings into labelled rows for the diagnostics report. Model names
 * and the local model's last problem pass through the caller's `redact`, while a server address is
 * never printed, only whether it points to this computer. `foreignHost` uses the same list of
 * local names to tell which host is worth hiding elsewhere.
 */
import type { LocalModelStatus } from '../../shared/ai/localModel.ts'
import { AI_PROVIDER_IDS, type AiProviderId } from '../../shared/ai/providers.ts'
import type { AiProviderStatus, AiStatus } from '../../shared/ai/status.ts'

type Redact = (text: string) => string

/** The names by which addresses mean this computer. */
const THIS_COMPUTER = ['localhost', '127.0.0.1', '[::1]', '::1']

/** Which providers are set up, and how the local model is doing; no key and no address. */
export function aiRows({ providers, defaultProvider, local }: AiStatus, redact: Redact) {
  // Keeps the order of the provider list, so equal settings give equal rows.
  const setUp = AI_PROVIDER_IDS.filter((id) => providers[id].configured)
  const rows: [label: string, value: string][] = [
    ['Default provider', defaultProvider],
    ['Set up', setUp.map((id) => providerLine(id, providers[id], redact)).join('; ') || 'none'],
    ['Local model', local.installed ? installedLine(local, redact) : 'not installed'],
  ]
  // This row and the next appear only when there is something to tell; the first three are always
  // there.
  if (local.download.state !== 'idle') rows.push(['Local model download', local.download.state])
  if (local.lastError) rows.push(['Local model last problem', redact(local.lastError)])
  return rows
}

function providerLine(id: AiProviderId, status: AiProviderStatus, redact: Redact): string {
  const models = status.models.map(redact).join(', ') || 'no model chosen'
  // A provider without an address of its own gets no place. One with a remote address and no model
  // reads "openai-compatible (no model chosen, server on another computer)".
  const place = status.baseUrl === undefined ? '' : `, ${serverPlace(status.baseUrl)}`
  return `${id} (${models}${place})`
}

function serverPlace(address: string): string {
  // `URL.parse` gives null for an unreadable address instead of throwing, so a mistyped setting
  // can't fail the whole section.
  const url = URL.parse(address)
  if (!url) return 'server address unreadable'
  const isHere = THIS_COMPUTER.includes(url.hostname)
  return isHere ? 'server on this computer' : 'server on another computer'
}

/** The host of the person's own server, where it tells something about them. */
export function foreignHost(address: string): string | null {
  const host = URL.parse(address)?.hostname ?? ''
  return host === '' || THIS_COMPUTER.includes(host) ? null : host
}

function installedLine(local: LocalModelStatus, redact: Redact): string {
  const name = local.modelName === undefined ? 'unknown' : redact(local.modelName)
  const build = local.modelRuntime ? `, ${local.modelRuntime} build` : ''
  const state = local.running ? 'running' : 'not running'
  return `installed (${name}, version ${local.modelVersion ?? 'unknown'}${build}), ${state}`
}
