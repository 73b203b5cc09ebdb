/**
 * The application's own notices: what's new after an update, AI apps that still use
 * older tools, and new local models on offer.
 */

import { mcpToolsFingerprint } from '../../shared/chat/mcpTools.ts'
import { aiAppKey, UNKNOWN_AI_APP } from './aiAppNames.ts'
import { changeState, readState } from './noticeState.ts'
import { newModelsNotice, oldToolsNotice, whatsNewNotice } from './noticeTexts.ts'
import { registerNotificationSource } from './notifications.ts'
import { forgetWindowNotice } from './windowNotices.ts'

const DAY_MS = 24 * 60 * 60 * 1000
const OLD_AI_APP_DAYS = 14
/** A busy agent calls many times a minute; when it was last seen is stored this often. */
const LAST_SEEN_WRITE_MS = 60 * 60 * 1000
const FIRST_CHECK_MS = 60_000

export function installAppNotices() {
  registerNotificationSource('app-notices', () => appNotices())
}

export function appNotices(now = new Date()) {
  const { whatsNew, oldAiApps, newModels } = readState()
  const shownSince = new Date(now.getTime() - OLD_AI_APP_DAYS * DAY_MS).toISOString()
  const oldApps = [...oldAiApps].filter(([, app]) => app.lastSeen >= shownSince)
  return [
    ...(whatsNew ? [whatsNewNotice(whatsNew)] : []),
    ...oldApps.map(([key, app]) => oldToolsNotice(key, app)),
    ...(newModels.length > 0 ? [newModelsNotice(newModels)] : []),
  ]
}

/** An application that was used before any version was noted counts as updated too. */
export function noteAppStart(version: string, existingInstall: boolean) {
  changeState((state) => {
    if (state.appVersion === version) return false
    const updated = state.appVersion !== null || existingInstall
    state.appVersion = version
    if (updated) state.whatsNew = { version, since: new Date().toISOString() }
    return true
  })
}

export function markWhatsNewSeen() {
  changeState((state) => {
    const shown = state.whatsNew !== null
    state.whatsNew = null
    return shown
  })
}

/** Called for every request of an outside agent, with what its two headers say. */
export function noteMcpConnection(
  client: string | undefined,
  tools: string | undefined,
  now = new Date(),
) {
  const key = client ? aiAppKey(client) : UNKNOWN_AI_APP
  if (tools === mcpToolsFingerprint()) {
    if (client) forgetOldAiApps(key, UNKNOWN_AI_APP)
    return
  }
  changeState(({ oldAiApps }) => {
    const noted = oldAiApps.get(key)
    if (noted && now.getTime() - Date.parse(noted.lastSeen) < LAST_SEEN_WRITE_MS) return false
    const lastSeen = now.toISOString()
    oldAiApps.set(key, { client: client ?? null, since: noted?.since ?? lastSeen, lastSeen })
    return true
  })
}

type OfferedModel = { name: string; displayName: string }

/** The first offer that is ever seen is only noted: nothing in it is new. */
export function noteLocalModelsOnOffer(models: readonly OfferedModel[]) {
  changeState((state) => {
    const offered = new Set(models.map(({ name }) => name))
    if (state.knownModels === null) {
      state.knownModels = [...offered]
      return true
    }
    const known = new Set(state.knownModels)
    const fresh = models.filter(({ name }) => !known.has(name))
    const stillOffered = state.newModels.filter(({ name }) => offered.has(name))
    if (fresh.length === 0 && stillOffered.length === state.newModels.length) return false

    const since = new Date().toISOString()
    state.knownModels.push(...fresh.map(({ name }) => name))
    state.newModels = [
      ...stillOffered,
      ...fresh.map(({ name, displayName }) => ({ name, displayName, since })),
    ]
    return true
  })
}

function markLocalModelsSeen() {
  changeState((state) => {
    const shown = state.newModels.length > 0
    state.newModels = []
    return shown
  })
}

/** False when no notice of the application's own has such an id. */
export function dismissNotice(id: string): boolean {
  const [, kind, key] =
    /^(whats-new|new-local-models|ai-app-tools|failed-download|window-crashed):(.*)$/s.exec(id) ??
    []
  if (kind === 'whats-new') markWhatsNewSeen()
  else if (kind === 'new-local-models') markLocalModelsSeen()
  else if (kind === 'ai-app-tools') forgetOldAiApps(key)
  else if (kind === 'failed-download' || kind === 'window-crashed') forgetWindowNotice(id)
  else return false
  return true
}

let nextCheck: NodeJS.Timeout | null = null

/** Looks for new local models once a day. `read` gives null while nobody knows the offer. */
export function startLocalModelChecks(read: () => Promise<readonly OfferedModel[] | null>) {
  if (nextCheck) return
  async function check() {
    try {
      const models = await read()
      if (models && models.length > 0) noteLocalModelsOnOffer(models)
    } catch {
      // Nobody waits for this look; the next one is tomorrow.
    }
    schedule(DAY_MS)
  }
  function schedule(delay: number) {
    nextCheck = setTimeout(check, delay).unref()
  }
  schedule(FIRST_CHECK_MS)
}

function forgetOldAiApps(...keys: string[]) {
  changeState(({ oldAiApps }) => {
    const noted = keys.filter((key) => oldAiApps.delete(key))
    return noted.length > 0
  })
}
