import { memo, useId, useRef } from 'react'
import type { RichTextHandle } from '../../editors/MarkdownRichEditor.tsx'
import { Badge } from '../../foundation/controls/Badge.tsx'
import { Input } from '../../foundation/controls/Input.tsx'
import { goOnWith } from '../../foundation/controls/shortcutPress.ts'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import { AssistedText } from '../../items/form/AssistedText.tsx'
import { BareBlockTypeSelect } from '../../items/form/BlockTypeSelect.tsx'
import { TagsInput } from '../../items/TagsInput.tsx'
import type { NewBlockDraft } from '../composition/build.ts'
import { changeNewBlock, rememberAiRun } from '../composition/changes.ts'
import { BlockIncludeChoices } from './BlockIncludeChoices.tsx'
import { CanvasCard, type CardPlace } from './CanvasCard.tsx'
import { CardChoice } from './CardChoice.tsx'

interface NewBlockCardProps extends CardPlace {
  draft: NewBlockDraft
  /** Null: the prompt isn't saved yet. */
  promptId: string | null
  isSkill: boolean
  /** Offered in its text. */
  variableNames: readonly string[]
}

/** A block that is written on the canvas, and made when the prompt is saved. */
export const NewBlockCard = memo(
  ({ draft, promptId, isSkill, variableNames, ...place }: NewBlockCardProps) => {
    const hasTags = useFeature('tags')
    const tagsId = useId()
    const editor = useRef<RichTextHandle>(null)
    const { instanceId, change } = place
    const changeDraft = (fields: Partial<NewBlockDraft>) =>
      change(changeNewBlock(instanceId, fields))
    const goToText = () => editor.current?.focus()
    return (
      <CanvasCard
        {...place}
        noun="block"
        name={draft.name || 'New block'}
        removal={{ label: 'Remove block from canvas', hint: 'Remove from prompt' }}
        className="border-accent border-dashed"
        head={
          <>
            <Badge>New</Badge>
            <Input
              // A block that was converted has its name.
              autoFocus={draft.name === '' && draft.content === ''}
              aria-label="New block name"
              placeholder="Name this block…"
              value={draft.name}
              onChange={(event) => changeDraft({ name: event.target.value })}
              onKeyDown={goOnWith('Enter', goToText)}
              className="h-7 min-w-32 flex-1"
            />
            <BareBlockTypeSelect
              aria-label="New block type"
              value={draft.type}
              onChange={(type) => changeDraft({ type })}
              // Else the keyboard would come to the button that removes the block.
              onKeyDown={goOnWith('Tab', goToText)}
              // Below the name, it is as wide as the text.
              className="h-7 @min-[560px]/canvas:w-32 @max-[560px]/canvas:-mr-9 @max-[560px]/canvas:-ml-7 @max-[560px]/canvas:w-[calc(100%+4rem)]"
            />
          </>
        }
      >
        <AssistedText
          ref={editor}
          value={draft.content}
          onChange={(content) => changeDraft({ content })}
          placeholder="Write the block's text…"
          variableNames={variableNames}
          assist={{
            ...(draft.saveToLibrary
              ? { target: 'block' }
              : { target: 'embeddedBlock', itemId: promptId }),
            blockType: draft.type,
            name: draft.name,
            onAccept: (run) => change(rememberAiRun(instanceId, run)),
          }}
        />
        {draft.saveToLibrary && hasTags && (
          <TagsInput id={tagsId} value={draft.tags} onChange={(tags) => changeDraft({ tags })} />
        )}
        <div className="flex flex-wrap items-center gap-x-4 gap-y-1">
          <BlockIncludeChoices includes={draft} isSkill={isSkill} onChange={changeDraft} />
          <CardChoice
            label="Save to Block Library"
            checked={draft.saveToLibrary}
            onChange={(saveToLibrary) => changeDraft({ saveToLibrary })}
          />
        </div>
      </CanvasCard>
    )
  },
)
