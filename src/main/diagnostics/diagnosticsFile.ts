/** The file that the person sends to support: the report and the log, in a zip. */

import { existsSync } from 'node:fs'
import { basename } from 'node:path'
import {
  DIAGNOSTICS_EMAIL_CHANNEL,
  DIAGNOSTICS_PREVIEW_CHANNEL,
  DIAGNOSTICS_SAVE_CHANNEL,
  DIAGNOSTICS_SHOW_CHANNEL,
} from '../../bridge/channels.ts'
import type { DiagnosticsFiles, SavedDiagnostics } from '../../bridge/types.ts'
import type { FileDialogs } from '../../platform/dialogs.ts'
import { currentOpener } from '../../platform/opener.ts'
import type { BridgeHost } from '../../platform/window/bridgeHost.ts'
import { buildZip } from '../../shared/skills/zip.ts'
import { isEmailServiceId, supportEmailUrl } from '../../shared/supportMail.ts'
import { inDownloads } from '../downloadsFolder.ts'
import type { LogFileText } from '../log/logFile.ts'
import { type RedactionInput, redactText } from '../log/redaction.ts'
import { saveWhereChosen } from '../storage/diskProblems.ts'
import { APP_VERSION } from '../version.ts'
import { buildDiagnosticsReport, diagnosticsFileName, formatDiagnosticsReport } from './report.ts'
import type { DiagnosticsSources } from './sources.ts'

/** Where the last diagnostics file of this run was saved. */
let lastSavedPath: string | null = null

/** Answers the page, also when the start-up has failed. */
export function installDiagnostics(
  bridge: BridgeHost,
  dialogs: FileDialogs,
  sources: DiagnosticsSources,
) {
  // The preview and the save each build the files anew, so a saved file can hold log lines that
  // the preview didn't show yet.
  bridge.handle(DIAGNOSTICS_PREVIEW_CHANNEL, () => buildDiagnosticsFiles(sources))
  bridge.handle(DIAGNOSTICS_SAVE_CHANNEL, () => saveDiagnosticsWithDialog(dialogs, sources))
  bridge.handle(DIAGNOSTICS_SHOW_CHANNEL, showSavedDiagnostics)
  bridge.handle(DIAGNOSTICS_EMAIL_CHANNEL, emailSupport)
}

export async function buildDiagnosticsFiles(
  sources: DiagnosticsSources,
): Promise<DiagnosticsFiles> {
  // Read once and used for both the report and the logs, so the same names are taken out of each.
  const input = readRedaction(sources)
  const report = await buildDiagnosticsReport(sources, input)
  // Once more: some names may have become known after a line was written.
  const logs = readLogs(sources).map(({ name, text }) => ({ name, text: redactText(text, input) }))
  return {
    fileName: diagnosticsFileName(report.createdAt),
    files: [{ name: 'report.txt', text: formatDiagnosticsReport(report) }, ...logs],
  }
}

function diagnosticsZip({ files }: DiagnosticsFiles): Uint8Array {
  const encoder = new TextEncoder()
  return buildZip(
    files.map(({ name, text }) => ({ path: name, data: encoder.encode(text) })),
    new Date(),
  )
}

/** Null when the person cancelled. */
export async function saveDiagnosticsWithDialog(
  dialogs: FileDialogs,
  sources: DiagnosticsSources,
): Promise<SavedDiagnostics | null> {
  // Built before the dialog opens, because the suggested name comes from the report's time. What
  // happens while the person chooses is therefore not in the file.
  const files = await buildDiagnosticsFiles(sources)
  const path = await dialogs.chooseSavePath({
    title: 'Save diagnostics file',
    startPath: inDownloads(files.fileName),
    fileType: { name: 'Zip file', extension: 'zip' },
  })
  // Cancelling leaves the remembered path alone, so an earlier file can still be shown.
  if (path === null) return null
  saveWhereChosen(path, diagnosticsZip(files))
  // Set only after the write has succeeded; a failed save throws first and keeps the earlier path.
  lastSavedPath = path
  // The name is taken from the chosen path, because the person may have changed the suggested one.
  return { path, fileName: basename(path) }
}

/** False when there is no such file, or no longer. */
export async function showSavedDiagnostics(): Promise<boolean> {
  // The file may have been moved or deleted since, so the disk is asked on each call.
  if (lastSavedPath === null || !existsSync(lastSavedPath)) return false
  await currentOpener().showItemInFolder(lastSavedPath)
  return true
}

async function emailSupport(service: unknown, fileName: unknown) {
  // Both values arrive from the page untyped, so they are checked here before a link is built from
  // them.
  if (!isEmailServiceId(service)) {
    throw new Error('That email choice isn’t one Brindlewick knows.')
  }
  // Only 1 to 120 letters, digits, underscores, dots and hyphens pass, as in "saved.zip". Any
  // other name isn't refused but becomes null, and the message is then worded without it.
  const isPlainName = typeof fileName === 'string' && /^[A-Za-z0-9_.-]{1,120}$/.test(fileName)
  const address = supportEmailUrl(service, APP_VERSION, isPlainName ? fileName : null)
  const opened = await currentOpener().openExternal(address)
  if (!opened) throw new Error('Nothing on this computer opened the message.')
}

/**
 * A failure gives an empty input instead of stopping, since this also has to work after a failed
 * start-up.
 */
function readRedaction(sources: DiagnosticsSources): RedactionInput {
  try {
    return sources.redaction()
  } catch {
    return {}
  }
}

/**
 * When the logs can't be read, the zip still gets made, with the report as its only file.
 */
function readLogs(sources: DiagnosticsSources): LogFileText[] {
  try {
    return sources.logs()
  } catch {
    return []
  }
}
