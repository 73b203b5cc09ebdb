/** What the window learns of the model that runs on this computer. */

/** In whole milliseconds, from the start of a request. */
export type RunTimings = { timeToFirstTokenMs: number; totalMs: number }

/** How many chat tools a model can deal with. */
export type ModelToolLevel = 'small' | 'large'

export type DownloadStatus = {
  state: 'idle' | 'downloading' | 'verifying' | 'ready' | 'failed'
  /** What is on the disk so far, and the size of the whole file. */
  bytes: number
  total: number
  /** 0 unless it is downloading. */
  bytesPerSecond: number
  /** Only when it failed. */
  error?: string
}

export type LocalRuntimeStatus = {
  installed: boolean
  /** Its server is up. */
  running: boolean
  modelVersion: number | null
  modelBytes?: number
  modelCredit?: { displayName: string; licence: string; licenceUrl: string }
  modelToolLevel?: ModelToolLevel
  modelRuntime?: 'processor' | 'graphics'
  modelName?: string
  /** Why it keeps failing, and the last lines that its server wrote. */
  lastError?: string
  lastErrorDetails?: string
  /** How long the last rewrite took. */
  lastRun?: RunTimings
}

export type LocalModelStatus = LocalRuntimeStatus & {
  /** Only while the installed model is in the catalogue. */
  tier?: LocalModelTier
  /** Names to show in place of the models' own. */
  modelNames: Record<string, string>
  download: DownloadStatus
  /** Only when asked for. */
  available?: LocalModelOffer[]
}

export type LocalModelTier = 'standard' | 'large'

/** Unavailable: it can't run here. Below: it wants more memory than there is, and may be tried. */
type HardwareVerdict = 'unavailable' | 'below' | 'ready'

export type LocalModelOffer = {
  name: string
  tier: LocalModelTier
  displayName: string
  bytes: number
  default?: true
  requirements: { minRamGb: number; minVramGb?: number }
  verdict: HardwareVerdict
  /** Says why the model isn't ready for this computer. */
  message?: string
  /** Of a model that is ready: what to expect here. */
  note?: string
}

export type HardwareReport = {
  /** False only for "unavailable". */
  ok: boolean
  verdict: HardwareVerdict
  message?: string
  note?: string
  lowMemoryNote?: string
}

/** What is known of a model before it is downloaded. */
export type LocalModelInfo = {
  name: string
  displayName: string
  version: number
  bytes: number
  licence: string
  licenceUrl: string
  sourceUrl: string
  minRamGb: number
  contextSize: number
  /** The person accepted its licence. */
  licenceAccepted: boolean
}
