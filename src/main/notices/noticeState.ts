/**
 * What the application's own notices remember between launches: one record among the
 * settings, in which whatever isn't well formed counts as absent.
 */

import { z } from 'zod'
import { isPlainObject } from '../../shared/isPlainObject.ts'
import { readSetting, writeSetting } from '../storage/settingRows.ts'

const STATE_KEY = 'internal:notices'

const text = z.string()
const WhatsNewSchema = z.object({ version: text, since: text })
const OldAiAppSchema = z.object({
  /** The name that the app gave of itself. */
  client: text.nullable().catch(null),
  since: text,
  lastSeen: text,
})
const NewModelSchema = z.object({ name: text, displayName: text, since: text })

export type OldAiApp = z.infer<typeof OldAiAppSchema>
export type NewModel = z.infer<typeof NewModelSchema>

export type AppNoticesState = {
  /** The version that last ran. */
  appVersion: string | null
  whatsNew: z.infer<typeof WhatsNewSchema> | null
  /** Outside AI apps that still use older tools; the key is made of the app's name. */
  oldAiApps: Map<string, OldAiApp>
  /** Every local model that was ever on offer; null until the first look. */
  knownModels: string[] | null
  /** The new ones that the person hasn't dismissed. */
  newModels: NewModel[]
}

export function readState(): AppNoticesState {
  const { appVersion, whatsNew, oldAiApps, knownModels, newModels } = storedState()
  return {
    appVersion: text.safeParse(appVersion).data ?? null,
    whatsNew: WhatsNewSchema.safeParse(whatsNew).data ?? null,
    oldAiApps: new Map(
      Object.entries(isPlainObject(oldAiApps) ? oldAiApps : {}).flatMap(([key, app]) =>
        wellFormed(OldAiAppSchema, [app]).map((valid) => [key, valid] as const),
      ),
    ),
    knownModels: Array.isArray(knownModels) ? wellFormed(text, knownModels) : null,
    newModels: Array.isArray(newModels) ? wellFormed(NewModelSchema, newModels) : [],
  }
}

/** Applies one change and stores the state, unless the change says that it changed nothing. */
export function changeState(change: (state: AppNoticesState) => boolean) {
  const state = readState()
  if (!change(state)) return
  writeSetting(STATE_KEY, { ...state, oldAiApps: Object.fromEntries(state.oldAiApps) })
}

function storedState(): Record<string, unknown> {
  const stored = readSetting(STATE_KEY)
  return isPlainObject(stored) ? stored : {}
}

function wellFormed<Item>(schema: z.ZodType<Item>, items: unknown[]): Item[] {
  return items.flatMap((item) => {
    const parsed = schema.safeParse(item)
    return parsed.success ? [parsed.data] : []
  })
}
