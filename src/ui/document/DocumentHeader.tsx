import { memo, useState } from 'react'
import type { ListedPrompt } from '../../shared/items.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { Input } from '../foundation/controls/Input.tsx'
import { ScreenHeader } from '../foundation/controls/ScreenHeader.tsx'
import { goOnWith } from '../foundation/controls/shortcutPress.ts'
import { ApplyButton } from '../items/form/ApplyButton.tsx'
import { HeaderMarks } from '../items/form/ItemMarks.tsx'
import { promptToEntry } from '../library/entries/entries.ts'

interface DocumentHeaderProps {
  name: string
  onChangeName: (name: string) => void
  /** To what is written next. */
  onGoOn: () => void
  isSkill: boolean
  isSaved: boolean
  /** As the lists have it; undefined while they don't. */
  listed: ListedPrompt | undefined
  canSave: boolean
  saving: boolean
  justSaved: boolean
  onSave: (leaves: boolean) => void
  /** Undefined: there is nothing to go back to. */
  onCancel: (() => void) | undefined
}

/** Not drawn anew while the text is typed. */
export const DocumentHeader = memo(
  ({
    name,
    onChangeName,
    onGoOn,
    isSkill,
    isSaved,
    listed,
    canSave,
    saving,
    justSaved,
    onSave,
    onCancel,
  }: DocumentHeaderProps) => {
    /** Which of the two buttons the present save came from. */
    const [leaves, setLeaves] = useState(false)
    const save = (leaves: boolean) => () => {
      setLeaves(leaves)
      onSave(leaves)
    }
    return (
      <ScreenHeader
        title={isSkill ? 'Skill' : 'Document'}
        middle={
          <div className="flex w-full min-w-0 items-center gap-3">
            <Input
              autoFocus={!isSaved}
              aria-label={isSkill ? 'Skill title' : 'Document name'}
              placeholder={isSkill ? 'Skill title' : 'Document name'}
              value={name}
              onChange={(event) => onChangeName(event.target.value)}
              onKeyDown={goOnWith('Enter', onGoOn)}
              className="h-8 max-w-80 font-medium"
            />
            {listed && <HeaderMarks entry={promptToEntry(listed)} />}
          </div>
        }
      >
        {onCancel && (
          <Button variant="ghost" size="sm" onClick={onCancel}>
            Cancel
          </Button>
        )}
        <ApplyButton
          disabled={!canSave}
          busy={saving && !leaves}
          justSaved={justSaved}
          onClick={save(false)}
        />
        <Button size="sm" disabled={!canSave} busy={saving && leaves} onClick={save(true)}>
          {isSaved ? 'Update' : 'Save'}
        </Button>
      </ScreenHeader>
    )
  },
)
