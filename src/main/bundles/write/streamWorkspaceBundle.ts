import { errorKind, libraryLogLabel, logDiagnosticsEvent } from '../../log/log.ts'
import { getDb } from '../../storage/database.ts'
import { LIBRARY_MESSAGES } from '../../storage/libraries.ts'
import { assertOwner } from '../../storage/writeRules.ts'
import { JsonTextWriter, type Sink } from '../json/JsonTextWriter.ts'
import { withExportSnapshot, writeWorkspaceBundle } from './writeWorkspaceBundle.ts'

/** Exports a library: hands its bundle to the sink piece by piece. */
export async function streamWorkspaceBundle(libraryId: string, sink: Sink) {
  assertOwner(getDb(), libraryId, LIBRARY_MESSAGES.ownerOnlyExport)
  const label = `Export, ${libraryLogLabel(libraryId)}`
  try {
    await writeAll(libraryId, sink)
    logDiagnosticsEvent('info', 'data', `${label}: finished`)
  } catch (error) {
    logDiagnosticsEvent('warn', 'data', `${label}: failed (${errorKind(error)})`)
    throw error
  }
}

async function writeAll(libraryId: string, sink: Sink) {
  // Without a snapshot nothing may wait for a slow reader before the last row is read.
  const collected: string[] = []
  await withExportSnapshot(async (source) => {
    const collect: Sink = async (text) => void collected.push(text)
    const out = new JsonTextWriter(source.pace.yielding ? sink : collect)
    await writeWorkspaceBundle(out, libraryId, source)
    await out.flush()
  })
  for (const text of collected) await sink(text)
}
