import { cutFileName } from './fileNames.ts'

const MAX_NAME_LENGTH = 100
const FALLBACK_NAME = 'document'
const FORBIDDEN = /[\\/:*?"<>|\0-\x1f\x7f-\x9f]/g
/** Windows knows these as devices, whatever ending they have. */
const DEVICE_NAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])$/i

/** A file name for a document that every system takes. */
export function markdownFilename(name: string): string {
  const cleaned = cleanEnd(name.replace(FORBIDDEN, '').trim())
  // Counted in whole characters, so that none is cut in two.
  const short = Array.from(cleaned).slice(0, MAX_NAME_LENGTH).join('')
  const base = cleanEnd(cutFileName(short)) || FALLBACK_NAME
  return `${base}${DEVICE_NAME.test(base) ? '_' : ''}.md`
}

function cleanEnd(name: string): string {
  // Only the beginning of a run is tried: from each of its letters, a long one would take seconds.
  return name.replace(/(?<!\.md|[. ])(?:\.md|[. ])+$/i, '')
}
