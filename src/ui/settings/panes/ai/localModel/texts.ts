/** What the local model's card says of sizes, speed and needs. */
import type {
  LocalModelOffer,
  LocalModelStatus,
  RunTimings,
} from '../../../../../shared/ai/localModel.ts'
import { listWords } from '../../../../../shared/text/listWords.ts'
import type { LocalModelState } from './state.ts'

/**
 * Decimal units, so 1 GB is 1000 MB; the limits between units below rest on the same constants.
 */
const GB = 1_000_000_000
const MB = 1_000_000
const KB = 1000

/**
 * Negative sizes count as zero, and one decimal is kept for whole numbers too: 1,000,000,000 gives
 * 1.0.
 */
function gbText(bytes: number): string {
  return (Math.max(0, bytes) / GB).toFixed(1)
}

/** Null where there is nothing worth telling. */
export function aboutGbText(bytes: number | undefined): string | null {
  // The first test takes out undefined, 0 and NaN, the second negative sizes.
  if (!bytes || !(bytes > 0)) return null
  const gb = gbText(bytes)
  return gb === '0.0' ? null : `${gb} GB`
}

export function sizeSentence(
  local: Pick<LocalModelStatus, 'installed' | 'modelBytes'>,
  offeredBytes: number | undefined,
): string | null {
  // Once a model is installed just its own size counts: where that is missing the answer is null,
  // even if an offered size is known.
  const size = aboutGbText(local.installed ? local.modelBytes : offeredBytes)
  if (!size) return null
  return local.installed
    ? `It uses about ${size} on this computer.`
    : `The download is about ${size}.`
}

export function progressText(bytes: number, total: number): string {
  // Rounded down, so a megabyte is counted when it is complete: 123,400,000 gives 123.
  const done = Math.floor(Math.max(0, bytes) / MB)
  if (total < GB) return `${done} of ${Math.max(1, Math.round(total / MB))} MB`
  // Both numbers are in GB only once 1 GB is done. Before that the done part stays in MB, since
  // 0.5 of 1.3 GB would move in steps of 100 MB.
  if (bytes < GB) return `${done} MB of ${gbText(total)} GB`
  return `${gbText(bytes)} of ${gbText(total)} GB`
}

export function speedText(bytesPerSecond: number): string | null {
  if (!(bytesPerSecond > 0)) return null
  if (bytesPerSecond >= MB) return `${(bytesPerSecond / MB).toFixed(1)} MB/s`
  return `${Math.max(1, Math.round(bytesPerSecond / KB))} KB/s`
}

export function timeLeftText(bytes: number, total: number, bytesPerSecond: number): string | null {
  // Written as a negated comparison so that a speed of NaN is refused along with zero and negative
  // ones.
  if (!(bytesPerSecond > 0) || total <= 0) return null
  const seconds = Math.max(0, total - bytes) / bytesPerSecond
  if (seconds < 60) return 'Less than a minute left'
  // Rounded up to whole minutes before hours are split off, so 3599 seconds become 60 minutes and
  // read as 1 hour. 3661 seconds become 62 minutes, which is 1 hour 2 minutes.
  const minutes = Math.ceil(seconds / 60)
  const rest = minutes % 60
  const parts = [
    ...(minutes >= 60 ? [counted(Math.floor(minutes / 60), 'hour')] : []),
    ...(rest > 0 ? [counted(rest, 'minute')] : []),
  ]
  return `About ${parts.join(' ')} left`
}

/** Twice its size, since the file is checked beside the old one. */
function freeDiskGb(bytes: number): number {
  // For a model of 5.4 GB this is 10.8, rounded up to 11; a tiny file still asks for 1.
  return Math.max(1, Math.ceil((2 * Math.max(0, bytes)) / GB))
}

export function requirementsText({
  requirements,
  bytes,
}: Pick<LocalModelOffer, 'requirements' | 'bytes'>): string {
  const { minRamGb, minVramGb } = requirements
  const needs = [
    ...(minVramGb ? [cardMemoryPhrase(minVramGb)] : []),
    `${minRamGb} GB of memory`,
    `${freeDiskGb(bytes)} GB of free disk space`,
  ]
  return `Needs ${listWords(needs)}.`
}

export function verdictText(verdict: LocalModelOffer['verdict']): string {
  return verdict === 'below' ? 'Below what this model needs' : 'Not available'
}

export function hasVerdictLine({ verdict, note }: LocalModelOffer): boolean {
  return verdict !== 'ready' || Boolean(note)
}

export function needsDownloadConfirmation({ tier, verdict }: LocalModelOffer): boolean {
  // A large model asks first even where the verdict is 'ready'.
  return tier === 'large' || verdict === 'below'
}

export function downloadConfirmation({
  displayName,
  requirements,
  verdict,
  message,
}: LocalModelOffer) {
  const { minRamGb, minVramGb } = requirements
  // One need is named: the graphics card's memory where the model asks for it, otherwise the
  // computer's memory.
  const need = minVramGb ? cardMemoryPhrase(minVramGb) : `${minRamGb} GB of memory`
  const isBelow = verdict === 'below'
  return {
    title: `Download ${displayName}?`,
    paragraphs: [
      `This model will not work well unless this computer has ${need}.`,
      ...(isBelow && message ? [message] : []),
      ...(isBelow
        ? [
            "We don't recommend this model on this computer. Performance is unlikely to meet expectations.",
          ]
        : []),
    ],
    confirmLabel: isBelow ? 'Download anyway' : 'Download',
  }
}

export function licenceName(name: string): string {
  // Matches both spellings in any case, so "MIT License" stays as it is and "Apache 2.0" gets the
  // word added.
  return /licen[cs]e/i.test(name) ? name : `${name} license`
}

export function lastRewriteText({ timeToFirstTokenMs, totalMs }: RunTimings): string {
  return `Last rewrite: first words after ${seconds(timeToFirstTokenMs)}, finished in ${seconds(totalMs)}`
}

/** Why no other model can be chosen now. */
export function lockedChoiceText(state: LocalModelState): string | null {
  // 'failed' and 'notDownloaded' have no case and end at null, which leaves the choice open.
  switch (state) {
    case 'installed':
      return 'Remove the installed model to choose a different one.'
    case 'downloading':
    case 'paused':
      return 'Remove this download to choose a different model.'
  }
  return null
}

export function idleLabel(minutes: number | null): string {
  if (minutes === null) return 'Never'
  // Just 60 turns into an hour; 120 would read as 120 minutes.
  return minutes === 60 ? '1 hour' : `${minutes} minutes`
}

function cardMemoryPhrase(minVramGb: number): string {
  return `a graphics card with ${minVramGb} GB of its own memory`
}

function seconds(milliseconds: number): string {
  return `${(Math.max(0, milliseconds) / 1000).toFixed(1)} s`
}

function counted(count: number, word: string): string {
  return count === 1 ? `1 ${word}` : `${count} ${word}s`
}
