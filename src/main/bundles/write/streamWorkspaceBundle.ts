import { JsonTextWriter, type Sink } from '../json/JsonTextWriter.ts'
import { withExportSnapshot, writeWorkspaceBundle } from './writeWorkspaceBundle.ts'

/** Hands a library's bundle to the sink piece by piece. */
export async function streamWorkspaceBundle(libraryId: string, sink: Sink) {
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
