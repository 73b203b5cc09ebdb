import { ChevronDown, ChevronRight } from 'lucide-react'
import { useId, useState } from 'react'
import { Button } from '../../foundation/controls/Button.tsx'
import { focusBefore } from '../../foundation/controls/keepFocus.ts'
import { extraFieldsLine, type FrontMatterState } from './frontMatter.ts'
import { MetadataFields } from './MetadataFields.tsx'
import { type GroupedSkillMessages, moreFieldsUse } from './messages.ts'
import { SkillTextField } from './SkillTextField.tsx'

interface MoreFieldsProps {
  state: FrontMatterState
  onChange: (state: FrontMatterState) => void
  messages: GroupedSkillMessages
}

/** The fields that few Skills need. They open by themselves when there is something in them. */
export function MoreFields({ state, onChange, messages }: MoreFieldsProps) {
  const { hasValue, hasProblem } = moreFieldsUse(state, messages)
  const [opened, setOpened] = useState(hasValue)
  const [hadValue, setHadValue] = useState(hasValue)
  if (hasValue !== hadValue) {
    setHadValue(hasValue)
    if (hasValue) setOpened(true)
  }
  // What has to be mended stays in sight.
  const open = opened || hasProblem
  const id = useId()
  const Chevron = open ? ChevronDown : ChevronRight
  return (
    <div className="border-t">
      <div className="flex flex-wrap items-center gap-x-2 px-4 py-2">
        <button
          type="button"
          aria-expanded={open}
          aria-controls={id}
          disabled={hasProblem}
          onClick={() => setOpened(!open)}
          className="flex h-6 items-center gap-2 text-text-2 not-disabled:hover:text-text"
        >
          <Chevron aria-hidden className="size-3.5 text-text-3" />
          More fields
        </button>
        <span className="text-caption text-text-3">
          License, compatibility, allowed tools and metadata.
        </span>
      </div>
      {open && (
        <div id={id} className="flex flex-col gap-3 px-4 pt-1 pb-4">
          <div className="grid grid-cols-[repeat(auto-fit,minmax(min(100%,9.5rem),1fr))] gap-3">
            <SkillTextField
              label="License"
              value={state.license}
              onChange={(license) => onChange({ ...state, license })}
              messages={messages.byField.license}
            />
            <SkillTextField
              label="Compatibility"
              value={state.compatibility}
              onChange={(compatibility) => onChange({ ...state, compatibility })}
              messages={messages.byField.compatibility}
            />
            <SkillTextField
              label="Allowed tools"
              value={state.allowedTools}
              onChange={(allowedTools) => onChange({ ...state, allowedTools })}
              messages={messages.byField.allowedTools}
            />
          </div>
          <MetadataFields
            rows={state.metadata}
            onChange={(metadata) => onChange({ ...state, metadata })}
            messages={messages.byField.metadata}
          />
          {state.extra && (
            <ExtraFields
              names={Object.keys(state.extra)}
              onRemove={() => onChange({ ...state, extra: null })}
            />
          )}
        </div>
      )}
    </div>
  )
}

function ExtraFields({ names, onRemove }: { names: readonly string[]; onRemove: () => void }) {
  return (
    <div className="flex flex-wrap items-center gap-x-3 gap-y-1">
      <span>{extraFieldsLine(names.length)}</span>
      <Button
        variant="outline"
        size="row"
        aria-label="Remove other fields"
        onClick={(event) => {
          focusBefore(event.currentTarget)
          onRemove()
        }}
      >
        Remove
      </Button>
      <p className="w-full font-mono text-caption wrap-anywhere text-text-3">{names.join(', ')}</p>
    </div>
  )
}
