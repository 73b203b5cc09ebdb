/** What this computer can run, with a sentence for the person. */

import { readFileSync } from 'node:fs'
import { statfs } from 'node:fs/promises'
import { availableParallelism, freemem, totalmem } from 'node:os'
import { dirname } from 'node:path'
import type { HardwareReport, LocalModelOffer } from '../../../shared/ai/localModel.ts'
import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { parseJson } from '../../../shared/json/parseJson.ts'
import { testSetting } from '../../testSetting.ts'
import { readCommand } from './processes.ts'

/**
 * Memory is counted in units of 2 to the 30th bytes, while disk space below is counted in
 * thousands, so the two units must not be mixed.
 */
const GB = 2 ** 30
/** Disks are sold and shown by thousands. */
const DISK_GB = 1e9
const MIN_LOGICAL_PROCESSORS = 4
/** Computers with 8 GB report a little less. */
const MIN_MEMORY_GB = 7
/**
 * Taken off what a model asks for: one that wants 16 GB is accepted from 15 GB measured.
 */
const MEMORY_REPORTING_SLACK_GB = 1
/**
 * Falling short of either comfortable figure refuses nothing; it only adds the note about slower
 * rewrites.
 */
const COMFORTABLE_PHYSICAL_CORES = 4
const COMFORTABLE_MEMORY_GB = 15
const LOW_FREE_MEMORY_GB = 2
const MAX_THREADS = 8

const SLOWER_NOTE = 'Rewrites may take a little longer on this computer.'
const LOW_MEMORY_NOTE = 'Close some programs to free memory if the local model is slow to start.'

export type HardwareInfo = {
  logicalProcessors: number
  physicalCores: number
  totalMemoryBytes: number
  freeMemoryBytes: number
  /** Null when it can't be read. */
  freeDiskBytes: number | null
}

type Requirements = LocalModelOffer['requirements']
const DEFAULT_REQUIREMENTS: Requirements = { minRamGb: 8 }

/** A model that is to be downloaded, and what of it lies on the disk already. */
type DownloadTarget = { displayName?: string; bytes?: number; downloadedBytes?: number }

type HardwareCheck = Pick<HardwareReport, 'verdict' | 'message' | 'note'>

/**
 * The first test that fails decides, in this order: the minimum for any local model, the disk,
 * then the memory this model wants. Without a target the size is undefined and the disk test is
 * skipped, so callers can ask about the computer alone.
 */
export function checkHardware(
  info: HardwareInfo,
  requirements: Requirements = DEFAULT_REQUIREMENTS,
  { displayName = 'The local model', bytes, downloadedBytes = 0 }: DownloadTarget = {},
): HardwareCheck {
  const memoryGb = info.totalMemoryBytes / GB
  if (info.logicalProcessors < MIN_LOGICAL_PROCESSORS || memoryGb < MIN_MEMORY_GB) {
    const message = `This computer has ${info.logicalProcessors} processor cores and ${Math.round(memoryGb)} GB of memory. The local model needs at least 4 cores and 8 GB.`
    return { verdict: 'unavailable', message }
  }
  if (info.freeDiskBytes !== null && bytes !== undefined) {
    // Room for twice the model, less what is already on the disk: 2e9 bytes with 5e8 downloaded
    // still need 3.5e9.
    const need = 2 * bytes - downloadedBytes
    // Having exactly the needed room is refused too.
    if (info.freeDiskBytes <= need) {
      return { verdict: 'unavailable', message: lowDiskMessage(need, info.freeDiskBytes) }
    }
  }
  const { minRamGb } = requirements
  // With 16 GB wanted the limit is 15, so 15.2 passes and 14.9 gives 'below', a milder verdict
  // that describeHardware still counts as ok.
  if (memoryGb < minRamGb - MEMORY_REPORTING_SLACK_GB) {
    const needed = Number.isInteger(minRamGb) ? String(minRamGb) : minRamGb.toFixed(1)
    const message = `This computer has ${Math.round(memoryGb)} GB of memory. ${displayName} needs ${needed} GB.`
    return { verdict: 'below', message }
  }
  const isSlower =
    info.physicalCores < COMFORTABLE_PHYSICAL_CORES || memoryGb < COMFORTABLE_MEMORY_GB
  // Spreading false adds nothing, so the note is absent rather than undefined.
  return { verdict: 'ready', ...(isSlower && { note: SLOWER_NOTE }) }
}

export function describeHardware(
  info: HardwareInfo,
  requirements?: Requirements,
  target?: DownloadTarget,
): HardwareReport {
  const check = checkHardware(info, requirements, target)
  // Free memory changes from minute to minute, so it only adds a hint and leaves the verdict
  // alone.
  const isLow = info.freeMemoryBytes < LOW_FREE_MEMORY_GB * GB
  return {
    ok: check.verdict !== 'unavailable',
    ...check,
    ...(check.verdict !== 'unavailable' && isLow && { lowMemoryNote: LOW_MEMORY_NOTE }),
  }
}

/** The need is rounded up, what is free down: so the figures never contradict the refusal. */
export function lowDiskMessage(need: number, free: number): string {
  // Rounding is done on whole tenths of a GB: 3,456,789,012 free bytes are 34.57 tenths, cut to 34
  // and shown as 3.4, while the same need would show as 3.5.
  const tenth = DISK_GB / 10
  const needed = (Math.ceil(need / tenth) / 10).toFixed(1)
  const there = (Math.floor(free / tenth) / 10).toFixed(1)
  return `There isn't enough free space on this computer. The local model needs ${needed} GB free, and ${there} GB is free.`
}

export function threadsFor(cores: number): number {
  // The result lies from 1 to 8: 0 gives 1, 6 stays 6, 16 gives 8, and NaN or infinity gives 1.
  return Number.isFinite(cores) ? Math.min(MAX_THREADS, Math.max(1, Math.trunc(cores))) : 1
}

/** Measures this computer; tests may say that it is another one. */
export async function readHardwareForChecks(modelsFolder: string): Promise<HardwareInfo> {
  const [cores, freeDisk] = await Promise.all([physicalCores(), freeDiskBytes(modelsFolder)])
  const measured = {
    logicalProcessors: availableParallelism(),
    physicalCores: cores,
    totalMemoryBytes: totalmem(),
    freeMemoryBytes: freemem(),
    freeDiskBytes: freeDisk,
  }
  const given = parseJson(testSetting('BRINDLEWICK_TEST_HARDWARE') ?? '')
  // The given fields are spread last and win; those left out keep their measured values.
  return isPlainObject(given) ? { ...measured, ...readOverride(given) } : measured
}

/**
 * Holds the promise and not the number, so calls that overlap share one read.
 */
let coresRead: Promise<number> | null = null

/** Starts a program on some systems, so it is read once. */
export function physicalCores(): Promise<number> {
  coresRead ??= readPhysicalCores()
  return coresRead
}

export async function freeDiskBytes(folder: string): Promise<number | null> {
  // Climbs to the nearest folder that can be read, which is normally on the same disk. The root is
  // its own parent, and that ends the loop with null.
  for (let path = folder; ; path = dirname(path)) {
    try {
      const { bavail, bsize } = await statfs(path)
      return bavail * bsize
    } catch {
      // The models folder is made by the first download.
      if (dirname(path) === path) return null
    }
  }
}

async function readPhysicalCores(): Promise<number> {
  const cores = await countCores()
  // NaN from unreadable command output and 0 from an unknown system both end here, and the logical
  // processors stand in.
  return Number.isInteger(cores) && cores > 0 ? cores : availableParallelism()
}

async function countCores(): Promise<number> {
  if (process.platform === 'linux') return linuxCores()
  if (process.platform === 'darwin') {
    return Number.parseInt(await readCommand('sysctl', ['-n', 'hw.physicalcpu']), 10)
  }
  if (process.platform !== 'win32') return 0
  // Windows lists one entry for each processor package, so their cores are summed.
  const sum = '(Get-CimInstance Win32_Processor | Measure-Object -Property NumberOfCores -Sum).Sum'
  const args = ['-NoProfile', '-NonInteractive', '-Command', sum]
  return Number.parseInt(await readCommand('powershell.exe', args), 10)
}

function linuxCores(): number {
  try {
    return coresIn(readFileSync('/proc/cpuinfo', 'utf8'))
  } catch {
    return 0
  }
}

/** The different cores that the kernel tells of, package by package. */
export function coresIn(cpuinfo: string): number {
  const cores = new Set<string>()
  // Starts at '0' so that cores are still counted where no package is named before them.
  let package_ = '0'
  for (const line of cpuinfo.split('\n')) {
    const [key = '', value = ''] = line.split(':').map((part) => part.trim())
    if (key === 'physical id') package_ = value
    // Core numbers start again in each package, so the package is part of the key. Logical
    // processors on the same core repeat the pair, and the set keeps it once.
    if (key === 'core id') cores.add(`${package_}:${value}`)
  }
  return cores.size
}

function readOverride(given: Record<string, unknown>): Partial<HardwareInfo> {
  const read = (key: string, unit = 1) =>
    typeof given[key] === 'number' ? given[key] * unit : undefined
  const fields = {
    logicalProcessors: read('logicalProcessors'),
    physicalCores: read('physicalCores'),
    totalMemoryBytes: read('totalMemoryGb', GB),
    freeMemoryBytes: read('freeMemoryGb', GB),
    freeDiskBytes: read('freeDiskGb', DISK_GB),
  }
  // Undefined values must be dropped, or spreading the result would overwrite measured figures.
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined))
}
