/**
 * How this copy of the application is set up and how it is doing, for support. It names no
 * library, item, person, computer or folder: libraries are numbered, free texts are redacted.
 */

import { type RedactionInput, redactText } from '../log/redaction.ts'
import { REPORT_SECTIONS, type ReportRow } from './reportSections.ts'
import type { DiagnosticsSources } from './sources.ts'

/**
 * Collects the report as titled sections of label and value rows, then turns it into the plain
 * text and the file name that go with it. The sections are built one after another in the order of
 * REPORT_SECTIONS, and one that fails becomes a single row with the redacted reason, so the others
 * still appear. Both the text and the file name take their local time from localParts.
 */
interface DiagnosticsReport {
  createdAt: Date
  sections: { title: string; rows: ReportRow[] }[]
}

export async function buildDiagnosticsReport(
  sources: DiagnosticsSources,
  input: RedactionInput,
): Promise<DiagnosticsReport> {
  const createdAt = sources.now()
  const redact = (text: string) => redactText(text, input)
  const libraryOpen = isLibraryOpen(sources)
  const sections: DiagnosticsReport['sections'] = []
  for (const { title, needsLibrary, rows } of REPORT_SECTIONS) {
    try {
      if (needsLibrary && !libraryOpen) {
        // Thrown inside the try, so the catch below turns it into the section's row like any other
        // failure.
        throw new Error("The library isn't open, so this part can't be read.")
      }
      // Awaited here, not later, so that a rejected promise also lands in the catch.
      sections.push({ title, rows: await rows({ sources, redact, libraryOpen }) })
    } catch (error) {
      const reason = redact(error instanceof Error ? error.message : String(error))
      sections.push({ title, rows: [['Not available', reason || 'unknown reason']] })
    }
  }
  return { createdAt, sections }
}

export function formatDiagnosticsReport({ createdAt, sections }: DiagnosticsReport): string {
  const { year, month, day, hours, minutes } = localParts(createdAt)
  const made = `${year}-${month}-${day} ${hours}:${minutes} (${createdAt.toISOString()})`
  const lines = sections.flatMap(({ title, rows }) => [
    '',
    `== ${title} ==`,
    ...rows.map(([label, value]) => `${label}: ${value}`),
  ])
  return ['Brindlewick diagnostics', `Made: ${made}`, ...lines, ''].join('\n')
}

/** Named by the local time, as the person's own clock showed it. */
export function diagnosticsFileName(time: Date): string {
  const { year, month, day, hours, minutes } = localParts(time)
  return `brindlewick-diagnostics-${year}-${month}-${day}-${hours}${minutes}.zip`
}

function isLibraryOpen(sources: DiagnosticsSources): boolean {
  try {
    // A reader that throws counts as a closed library, which keeps the sections that don't need
    // one.
    return sources.libraryOpen()
  } catch {
    return false
  }
}

function localParts(time: Date) {
  const two = (part: number) => String(part).padStart(2, '0')
  return {
    year: String(time.getFullYear()).padStart(4, '0'),
    month: two(time.getMonth() + 1),
    day: two(time.getDate()),
    hours: two(time.getHours()),
    minutes: two(time.getMinutes()),
  }
}
