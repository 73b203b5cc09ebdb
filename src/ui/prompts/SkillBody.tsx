import type { ResolvedSkill } from '../../shared/schemas/skills.ts'
import { charCount } from '../../shared/skills/counts.ts'
import { useScreenHandle } from '../foundation/state/useScreen.ts'
import { ExpectedOutputSection } from '../items/expectedOutputs/ExpectedOutputSection.tsx'
import { ItemView } from '../items/form/ItemView.tsx'
import { skillDescriptionLimit } from '../items/skills/draft.ts'
import type { SkillCardMessage } from '../items/skills/messages.ts'
import { SkillActionButtons } from '../items/skills/SkillActionButtons.tsx'
import { SkillCounters } from '../items/skills/SkillCounters.tsx'
import { useSkillActions } from '../items/skills/useSkillActions.tsx'
import { MarkdownDocumentView } from '../markdown/MarkdownDocumentView.tsx'
import type { PromptViewProps } from './PromptBody.tsx'
import { PromptHeader } from './PromptHeader.tsx'
import { SkillFiles } from './SkillFiles.tsx'
import { UnreadText } from './UnreadText.tsx'
import { useResolvedPrompt } from './useResolvedPrompt.ts'

/** A Skill as it leaves the library, with its files. */
export function SkillBody({ prompt, onEdit, onClose }: PromptViewProps) {
  const { resolved, read } = useResolvedPrompt(prompt)
  const { copy, download, busy, copied, dialogs } = useSkillActions(prompt.id)
  const copySkill = () => copy(prompt.id)
  useScreenHandle({ cancelEdit: onClose, copyCurrent: copySkill })

  const limit = skillDescriptionLimit(prompt.maxCharCount)
  return (
    <div className="flex h-full flex-col">
      <ItemView
        header={
          <PromptHeader
            prompt={prompt}
            text={resolved?.text}
            edit={{ label: 'Edit Skill', hint: 'Edit', onSelect: onEdit }}
            onClose={onClose}
          />
        }
      >
        {prompt.unreadable || resolved === null ? (
          <UnreadText what="Skill" onRetry={prompt.unreadable ? undefined : read} />
        ) : (
          <div className="rounded-card border bg-chrome p-3.5">
            {resolved ? (
              <MarkdownDocumentView text={resolved.text} />
            ) : (
              <p className="text-text-3">Loading…</p>
            )}
          </div>
        )}
        {resolved?.skill && (
          <div>
            <SkillCounters
              characters={resolved.skill.characters}
              lines={resolved.skill.lines}
              messages={messagesOf(resolved.skill)}
            />
            <p className="text-caption text-text-3">
              Description: {charCount(prompt.description).toLocaleString()} of{' '}
              {limit.toLocaleString()} characters
            </p>
          </div>
        )}
        <SkillFiles skill={prompt} skillMd={resolved?.text ?? ''} />
      </ItemView>
      <ExpectedOutputSection entityType="prompt" item={prompt} />
      <div className="flex shrink-0 flex-wrap gap-2 border-t px-4 py-2">
        <SkillActionButtons
          saved
          fill
          busy={busy}
          copied={copied}
          onCopy={copySkill}
          onDownload={() => download(prompt.id)}
        />
      </div>
      {dialogs}
    </div>
  )
}

function messagesOf({ problems, warnings }: ResolvedSkill): SkillCardMessage[] {
  return [
    ...problems.map(({ code, message }) => ({ kind: 'problem' as const, code, message })),
    ...warnings.map(({ code, message }) => ({ kind: 'warning' as const, code, message })),
  ]
}
