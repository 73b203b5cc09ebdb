import { memo, useId } from 'react'
import { charCount } from '../../../shared/skills/counts.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { focusBefore } from '../../foundation/controls/keepFocus.ts'
import { Label } from '../../foundation/controls/Label.tsx'
import { Textarea } from '../../foundation/controls/Textarea.tsx'
import { variableBox } from '../../foundation/controls/variableBraces.ts'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import { skillDescriptionLimit } from './draft.ts'
import type { FrontMatterState } from './frontMatter.ts'
import { MessageLines } from './MessageLines.tsx'
import { MoreFields } from './MoreFields.tsx'
import { type GroupedSkillMessages, nameSuggestion } from './messages.ts'
import { SkillTextField } from './SkillTextField.tsx'

interface FrontMatterCardProps {
  state: FrontMatterState
  onChange: (state: FrontMatterState) => void
  description: string
  onChangeDescription: (description: string) => void
  /** The item's own limit for its description. */
  maxCharCount: number | null
  /** Of the Skill as it was built last. */
  messages: GroupedSkillMessages
}

/** What an AI app reads of a Skill before it decides to use it. */
export const FrontMatterCard = memo(
  ({
    state,
    onChange,
    description,
    onChangeDescription,
    maxCharCount,
    messages,
  }: FrontMatterCardProps) => {
    const id = useId()
    const hasVariables = useFeature('variables')
    const suggestion = nameSuggestion(messages.byField.name)
    const limit = skillDescriptionLimit(maxCharCount)
    return (
      <section
        aria-labelledby={`${id}-title`}
        {...variableBox}
        className="@container shrink-0 rounded-card border bg-card"
      >
        <div className="flex flex-col gap-3 px-4 py-3">
          <h2 id={`${id}-title`} className="font-medium">
            Front matter
          </h2>
          <div className="flex flex-col gap-3 @min-[480px]:flex-row">
            <div className="@min-[480px]:w-1/3">
              <SkillTextField
                label="Name"
                value={state.name}
                onChange={(name) => onChange({ ...state, name })}
                messages={messages.byField.name}
              >
                {suggestion && (
                  <Button
                    variant="outline"
                    size="row"
                    onClick={(event) => {
                      focusBefore(event.currentTarget)
                      onChange({ ...state, name: suggestion })
                    }}
                  >
                    Use it
                  </Button>
                )}
              </SkillTextField>
            </div>
            <div className="flex min-w-0 flex-1 flex-col gap-1.5">
              <Label htmlFor={`${id}-description`}>Description</Label>
              <Textarea
                id={`${id}-description`}
                aria-describedby={`${id}-hint`}
                rows={2}
                enterKeyHint="next"
                value={description}
                onChange={(event) => onChangeDescription(event.target.value)}
                // Up to five lines high.
                className="field-sizing-content max-h-29 min-h-13 resize-none"
              />
              <div className="flex flex-wrap justify-between gap-x-4 text-caption text-text-3">
                <span id={`${id}-hint`}>Say what the Skill does and when to use it.</span>
                <span aria-live="polite" className="ml-auto tabular-nums">
                  {charCount(description).toLocaleString()} of {limit.toLocaleString()}
                </span>
              </div>
              <MessageLines messages={messages.byField.description} />
            </div>
          </div>
          {hasVariables && (
            <p className="text-caption text-text-3">
              Every field here except the name can use <code>{'{{variables}}'}</code>, such as{' '}
              <code>{'{{author}}'}</code>.
            </p>
          )}
        </div>
        <MoreFields state={state} onChange={onChange} messages={messages} />
      </section>
    )
  },
)
