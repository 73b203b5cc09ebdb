import type { ImportSummary } from '../../shared/schemas/bundles.ts'
import type { BundleCounts } from './inspectWorkspaceFile.ts'

/** "2 folders, 30 blocks, …" */
export function describeCounts(counts: BundleCounts): string {
  return [
    `${counts.folders} folders`,
    `${counts.blocks} blocks`,
    `${counts.prompts} prompts`,
    `${counts.variables} variables`,
    `${counts.notes} comments`,
    `${counts.expectedOutputs} expected outputs`,
    `${counts.attachments} attachments`,
  ].join(', ')
}

/** What an import did, and what it left out. */
export function summarizeBundleImport(summary: ImportSummary): string {
  const done = summary.mode === 'replace' ? 'Restored' : 'Imported'
  return withWhatIsMissing(`${done} ${describeCounts(summary)}.`, summary)
}

export function withWhatIsMissing(done: string, summary: ImportSummary): string {
  const { variablesSkipped, attachmentsMissing, blockRefsDropped } = summary
  const sentences = [
    done,
    variablesSkipped > 0 &&
      `Skipped ${variablesSkipped} variable(s) — a variable of that name already exists.`,
    attachmentsMissing > 0 &&
      `${attachmentsMissing} attachment(s) were referenced by the file but their bytes weren't included.`,
    blockRefsDropped > 0 &&
      `${blockRefsDropped} block(s) that prompts use aren't in the file, and were taken out of them.`,
  ]
  return sentences.filter(Boolean).join(' ')
}
