import { useId, useMemo, useState } from 'react'
import type { Prompt } from '../../shared/items.ts'
import type { SkillFileSummary } from '../../shared/schemas/skills.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { Badge } from '../foundation/controls/Badge.tsx'
import { Button } from '../foundation/controls/Button.tsx'
import { RetryMessage } from '../foundation/controls/RetryMessage.tsx'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useAnswer } from '../foundation/useAnswer.ts'
import { useLastShown } from '../foundation/useLastShown.ts'
import { fileRows } from '../items/skills/fileRows.ts'
import { draftsFromSummaries } from '../items/skills/files.ts'
import { SkillFileViewer } from './SkillFileViewer.tsx'

interface SkillFilesProps {
  skill: Prompt
  /** It may link to them. */
  skillMd: string
}

/** The files that a Skill has besides its SKILL.md, to read. */
export function SkillFiles({ skill, skillMd }: SkillFilesProps) {
  // The documents that it links to are among them.
  const { prompts } = useAppData()
  const { answer, problem, reload } = useAnswer(
    () => apiClient.prompts.files.list(skill.id),
    [skill.id, prompts],
  )
  // Those of before stay until the new ones are there.
  const { shown: files } = useLastShown(answer ?? null)
  const [viewed, setViewed] = useState<SkillFileSummary | null>(null)
  const rows = useMemo(() => fileRows(draftsFromSummaries(files ?? []), skillMd), [files, skillMd])
  const titleId = useId()

  function list() {
    if (problem) {
      return <RetryMessage onRetry={reload}>This Skill’s files couldn’t be read.</RetryMessage>
    }
    if (!files) return <p className="text-text-3">Loading files…</p>
    if (files.length === 0) return <p className="text-text-3">This Skill has no files.</p>
    return (
      <ul className="border-t">
        {rows.map(({ key, path, badge, detail, linkedLine }, index) => (
          <li key={key} className="flex flex-col items-start gap-0.5 border-b py-2.5">
            <span className="flex w-full items-center gap-2">
              <span className="min-w-0 flex-1 font-mono text-small wrap-anywhere">{path}</span>
              <Button
                variant="ghost"
                size="row"
                aria-label={`View ${path}`}
                onClick={() => setViewed(files[index] ?? null)}
              >
                View
              </Button>
            </span>
            <Badge variant="secondary">{badge}</Badge>
            <span className="text-caption text-text-3">
              {detail} · {linkedLine}
            </span>
          </li>
        ))}
      </ul>
    )
  }
  return (
    <section aria-labelledby={titleId} className="flex flex-col gap-1.5">
      <h3 id={titleId} className="text-caption font-medium text-text-3">
        Files
      </h3>
      {list()}
      <SkillFileViewer skillId={skill.id} file={viewed} onClose={() => setViewed(null)} />
    </section>
  )
}
