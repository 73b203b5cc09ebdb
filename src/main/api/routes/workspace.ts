import type { Request } from 'express'
import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import {
  type ImportSummary,
  WorkspaceImportBodySchema,
  WorkspaceImportQuerySchema,
} from '../../../shared/schemas/bundles.ts'
import type { Bundle } from '../../bundles/bundle.ts'
import { importBundleMerge } from '../../bundles/import/merge.ts'
import { importBundleReplace } from '../../bundles/import/replace.ts'
import { dropBundleFiles, readBundleChunks, takeBundle } from '../../bundles/read/readBundle.ts'
import { streamWorkspaceBundle } from '../../bundles/write/streamWorkspaceBundle.ts'
import { errorKind, libraryLogLabel, logDiagnosticsEvent } from '../../log/log.ts'
import { writeOrWait } from '../../writeOrWait.ts'
import { HttpError } from '../errors.ts'
import { requestedLibrary } from '../requestHelpers.ts'
import { ANSWERED, firstProblem, route } from '../route.ts'

type Wanted = { mode: 'replace' | 'merge'; libraryId?: string | undefined }

export const workspaceRoutes = [
  route('GET', '/workspace/export', {}, async (call) => {
    const { response } = call
    response.type('json')
    response.set('Content-Disposition', 'attachment; filename="brindlewick-bundle.json"')
    try {
      await streamWorkspaceBundle(requestedLibrary(call) ?? PERSONAL_LIBRARY_ID, (text) =>
        writeOrWait(response, text),
      )
      response.end()
    } catch (error) {
      // Half a file must not look like a whole one.
      if (response.headersSent) response.destroy()
      else {
        response.removeHeader('Content-Disposition')
        throw error
      }
    }
    return ANSWERED
  }),
  route('POST', '/workspace/import', {}, async ({ request }) => {
    const { bundle, mode, libraryId = PERSONAL_LIBRARY_ID } = await readImport(request)
    const label = `Import, ${libraryLogLabel(libraryId)}`
    try {
      const importBundle = mode === 'replace' ? importBundleReplace : importBundleMerge
      const summary = await importBundle(bundle, libraryId)
      logDiagnosticsEvent('info', 'data', `${label}: ${countsOf(summary)}`)
      return summary
    } catch (error) {
      logDiagnosticsEvent('warn', 'data', `${label}: failed (${errorKind(error)})`)
      throw error
    } finally {
      dropBundleFiles(bundle)
    }
  }),
]

/** The file itself with its options in the query, or all of it as JSON. */
async function readImport(request: Request): Promise<Wanted & { bundle: Bundle }> {
  if (request.is('application/octet-stream')) {
    const options = WorkspaceImportQuerySchema.safeParse(request.query)
    if (!options.success) throw new HttpError(400, 'Invalid import: choose replace or merge.')
    const bundle = await readBundleChunks(request, { drainOnError: true })
    return { ...options.data, bundle }
  }
  const body = WorkspaceImportBodySchema.safeParse(request.body)
  if (!body.success) throw new HttpError(400, firstProblem(body.error))
  return { ...body.data, bundle: takeBundle(body.data.bundle) }
}

function countsOf(summary: ImportSummary): string {
  const counted = ['folders', 'blocks', 'prompts', 'variables', 'notes', 'attachments'] as const
  return [summary.mode, ...counted.map((key) => `${summary[key]} ${key}`)].join(', ')
}
