import { useMemo } from 'react'
import type { Prompt, PromptVersion } from '../../../shared/items.ts'
import type { PromptRestoreResult } from '../../../shared/schemas/prompts.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useAnswer } from '../../foundation/useAnswer.ts'
import { useBlocksById } from '../prompts/useBlocksById.ts'
import {
  changedFiles,
  compositionText,
  namedBlockIds,
  restoreNotice,
  stepsLine,
  versionKindLabel,
} from './promptVersionTexts.ts'
import { useVersionHistory } from './useVersionHistory.ts'
import { VersionHistoryDialog } from './VersionHistoryDialog.tsx'
import { VersionList } from './VersionList.tsx'
import type { TextOfVersion } from './VersionText.tsx'

interface PromptVersionHistoryDialogProps {
  /** Null while the dialog is closed. */
  prompt: Prompt | null
  onClose: () => void
}

export function PromptVersionHistoryDialog({ prompt, onClose }: PromptVersionHistoryDialogProps) {
  return (
    <VersionHistoryDialog
      item={prompt}
      onClose={onClose}
      description="A new version is captured every time this prompt's name, type, content, or tags are saved. Restoring a version saves it as the current content (and captures a new version too)."
    >
      {(prompt) => <PromptVersions prompt={prompt} />}
    </VersionHistoryDialog>
  )
}

function PromptVersions({ prompt }: { prompt: Prompt }) {
  const { reloadPrompts } = useAppData()
  const history = useVersionHistory(prompt.id, apiClient.prompts, async ({ promptId, id }) => {
    const result = await apiClient.prompts.restoreVersion(promptId, id)
    await reloadPrompts().catch(() => {}) // it is restored all the same
    return restoreNotice(result, await deletedAmong(result.skippedEmbeddedBlocks))
  })
  const textOf = useVersionTexts(prompt, history.versions)
  function labelOf(version: PromptVersion) {
    const before = history.versions?.[history.versions.indexOf(version) + 1]
    const files = before ? changedFiles(version, before) : []
    return [versionKindLabel(version, prompt), ...files].join(' · ')
  }
  return (
    <VersionList history={history} kind="prompt" item={prompt} labelOf={labelOf} textOf={textOf} />
  )
}

/** Gives the text of a version, or its steps, or its blocks with the words of its own. */
function useVersionTexts({ format }: Prompt, versions: readonly PromptVersion[] = []) {
  const { lookup } = useBlocksById(useMemo(() => namedBlockIds(versions), [versions]))
  const promptNames = usePromptNames(format === 'set')
  return (version: PromptVersion): TextOfVersion => {
    if (format === 'set') return { text: stepsLine(version, promptNames), asWritten: true }
    if (version.saveMode === 'dynamic') {
      return { text: compositionText(version, lookup), asWritten: true }
    }
    return { text: version.staticText ?? '', asWritten: format === 'markdown' }
  }
}

/** Of every prompt, archived or not; null until they are read. */
function usePromptNames(areNeeded: boolean): ReadonlyMap<string, string> | null {
  const { prompts, archivedPrompts, reloadArchived } = useAppData()
  const { loading, problem } = useAnswer(
    async () => areNeeded && (await reloadArchived()),
    [areNeeded],
  )
  return useMemo(
    () =>
      loading || problem
        ? null
        : new Map([...prompts, ...archivedPrompts].map(({ id, name }) => [id, name])),
    [prompts, archivedPrompts, loading, problem],
  )
}

/** Those that are nowhere to be seen any more; if that can't be told, none. */
async function deletedAmong(
  blocks: PromptRestoreResult['skippedEmbeddedBlocks'],
): Promise<ReadonlySet<string>> {
  const ids = new Set(blocks.map(({ id }) => id))
  if (ids.size === 0) return ids
  const left = await apiClient.blocks.getSome([...ids]).catch(() => blocks)
  return ids.difference(new Set(left.map(({ id }) => id)))
}
