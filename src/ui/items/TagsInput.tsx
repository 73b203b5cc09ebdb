import { X } from 'lucide-react'
import { type KeyboardEvent, useId, useState } from 'react'
import { resolveAction } from '../../shared/settings/shortcuts.ts'
import { withTag } from '../../shared/text/tags.ts'
import { announce } from '../foundation/announce.ts'
import { Badge } from '../foundation/controls/Badge.tsx'
import { Label } from '../foundation/controls/Label.tsx'
import { isComposing } from '../foundation/controls/openLayers.ts'
import { useRowTabIndex } from '../foundation/controls/rowControls.ts'
import { isMac } from '../foundation/platform.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useSettings } from '../foundation/state/useSettings.tsx'
import { suggestTags } from './editTags.ts'
import { FieldOptions, nextOption, optionId } from './FieldOptions.tsx'
import { TagLabel } from './TagLabel.tsx'

interface TagsInputProps {
  id: string
  value: readonly string[]
  onChange: (tags: readonly string[]) => void
}

const COMMA = /[,،、，]/

/** An item's tags as chips, and a box for more of them. */
export function TagsInput({ id, value, onChange }: TagsInputProps) {
  const { blocks, prompts } = useAppData()
  const { customShortcuts } = useSettings().settings
  const [typed, setTyped] = useState('')
  const [offers, setOffers] = useState(false)
  const [highlighted, setHighlighted] = useState(0)
  const listId = useId()
  const tabIndex = useRowTabIndex()
  const suggestions = offers ? suggestTags(typed, value, blocks, prompts) : []
  // The list can get shorter at any time, when the library changes.
  const current = Math.min(highlighted, suggestions.length - 1)

  function type(text: string) {
    setTyped(text)
    setOffers(true)
    setHighlighted(0)
  }
  function commit(text: string) {
    const tags = withTag(value, text)
    if (tags !== value) {
      onChange(tags)
      announce(`${tags.at(-1)} added`)
    }
    setTyped('')
    setOffers(false)
    setHighlighted(0)
  }

  function remove(tag: string) {
    onChange(value.filter((kept) => kept !== tag))
    announce(`${tag} removed`)
  }

  function answerKey(event: KeyboardEvent) {
    if (isComposing(event.nativeEvent)) return
    if (resolveAction(event, customShortcuts, isMac) === 'save') {
      commit(typed) // the form may be gone before the box is left
    } else if (event.key === 'Enter' || COMMA.test(event.key)) {
      event.preventDefault()
      commit(suggestions[current] ?? typed)
    } else if (event.key === 'Escape' && typed !== '') {
      event.stopPropagation() // the form around it stays open
      type('')
    } else if (event.key === 'Backspace' && typed === '' && value.length > 0) {
      remove(value.at(-1)!)
    } else if ((event.key === 'ArrowDown' || event.key === 'ArrowUp') && suggestions.length > 0) {
      event.preventDefault()
      setHighlighted(nextOption(current, event.key === 'ArrowDown' ? 1 : -1, suggestions.length))
    }
  }

  return (
    <div className="flex flex-col gap-1.5">
      <Label htmlFor={id}>Tags</Label>
      <FieldOptions
        id={listId}
        label="Tags in use"
        options={suggestions.map((tag) => ({
          value: tag,
          title: tag,
          content: <TagLabel tag={tag} />,
        }))}
        current={current}
        onPoint={setHighlighted}
        onChoose={commit}
        onClose={() => setOffers(false)}
      >
        <div className="field flex min-h-9 flex-wrap items-center gap-1.5 px-1.5 py-1">
          {value.map((tag) => (
            <Badge key={tag} variant="secondary" className="text-text">
              <TagLabel tag={tag} />
              <button
                type="button"
                tabIndex={tabIndex}
                aria-label={`Remove ${tag}`}
                onClick={() => {
                  remove(tag)
                  document.getElementById(id)?.focus()
                }}
                className="text-text-3 hover:text-text"
              >
                <X aria-hidden />
              </button>
            </Badge>
          ))}
          <input
            dir="auto"
            id={id}
            tabIndex={tabIndex}
            role="combobox"
            aria-expanded={suggestions.length > 0}
            aria-controls={listId}
            aria-activedescendant={suggestions.length > 0 ? optionId(listId, current) : undefined}
            autoComplete="off"
            placeholder={value.length === 0 ? 'Add tags…' : ''}
            value={typed}
            onChange={(event) => type(event.target.value)}
            onFocus={() => setOffers(true)}
            onBlur={() => commit(typed)}
            onKeyDown={answerKey}
            // What an input method writes comes without its keys.
            onCompositionEnd={({ currentTarget }) => {
              const parts = currentTarget.value.split(COMMA)
              type(parts.pop()!)
              if (parts.length > 0) onChange(parts.reduce<readonly string[]>(withTag, value))
            }}
            // As wide as its text, so that it begins no line of its own before that needs one.
            className="field-sizing-content max-w-full min-w-6 flex-auto px-1 outline-none"
          />
        </div>
      </FieldOptions>
    </div>
  )
}
