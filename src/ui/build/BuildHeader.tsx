import { Redo2, Trash2, Undo2 } from 'lucide-react'
import { type ComponentProps, memo, type RefObject, useState } from 'react'
import type { ListedPrompt, SaveMode } from '../../shared/items.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { cn } from '../foundation/controls/cn.ts'
import { IconButton } from '../foundation/controls/IconButton.tsx'
import { Input } from '../foundation/controls/Input.tsx'
import { Segments } from '../foundation/controls/Segments.tsx'
import { Hint } from '../foundation/controls/Tooltip.tsx'
import { ApplyButton } from '../items/form/ApplyButton.tsx'
import { HeaderMarks } from '../items/form/ItemMarks.tsx'
import { promptToEntry } from '../library/entries/entries.ts'
import { type Build, type BuildChange, type BuildKind, isSet } from './composition/build.ts'
import { clearCanvas, redoCanvas, undoCanvas } from './composition/changes.ts'

const KINDS: Readonly<Record<BuildKind, { label: string; nameLabel: string; update: string }>> = {
  prompt: { label: 'Prompt', nameLabel: 'Prompt name', update: 'Update Prompt' },
  skill: { label: 'Skill', nameLabel: 'Skill title', update: 'Update Skill' },
  set: { label: 'Prompt set', nameLabel: 'Prompt set name', update: 'Update prompt set' },
}
const CREATE_LABELS: Readonly<Record<BuildKind, string>> = {
  prompt: 'Save as Dynamic',
  skill: 'Save as Dynamic Skill',
  set: 'Save prompt set',
}

interface Changing {
  change: (change: BuildChange) => void
}

interface BuildHeaderProps
  extends Changing,
    Pick<Build, 'activePrompt' | 'buildKind' | 'promptName' | 'composition'> {
  /** As the lists have it; null for a new item. */
  livePrompt: ListedPrompt | null
  nameField: RefObject<HTMLInputElement | null>
  /** The person has asked for a new item; who only looks in has no field in the way of the keys. */
  asksForName: boolean
  canSave: boolean
  saving: boolean
  justSaved: boolean
  onSave: (saveMode: SaveMode, leaves: boolean) => void
  onChangeKind: (kind: BuildKind) => void
  /** Null: there is nothing to go back to. */
  onCancel: (() => void) | null
}

/** Not drawn anew while a text is written on the canvas; its functions always stay the same. */
export const BuildHeader = memo((props: BuildHeaderProps) => {
  const { change, livePrompt, canSave, saving, justSaved, onSave, onChangeKind, onCancel } = props
  const { activePrompt, nameField, asksForName, buildKind, promptName, composition } = props
  const { nameLabel, update } = KINDS[buildKind]
  const isNewPrompt = !activePrompt && buildKind === 'prompt'
  /** The button that the present save came from. */
  const [pressed, setPressed] = useState('')
  const kinds = (['prompt', 'skill', 'set'] as const).filter(
    // A saved set stays one, and the others never become one.
    (kind) => !activePrompt || (kind === 'set') === isSet(props),
  )

  const waitsForBlock = !canSave && composition.state.entries.some((entry) => entry.kind === 'new')
  const whyDisabled = waitsForBlock ? 'The new block still needs a name and a text' : undefined

  const saveProps = (label: string, saveMode: SaveMode, leaves: boolean) => ({
    disabled: !canSave,
    busy: saving && pressed === label,
    onClick() {
      setPressed(label)
      onSave(saveMode, leaves)
    },
  })
  const saveButton = (label: string, saveMode: SaveMode, look?: ComponentProps<typeof Button>) => (
    <Button size="sm" {...look} {...saveProps(label, saveMode, true)}>
      {label}
    </Button>
  )

  return (
    <header className="flex min-h-13 shrink-0 flex-wrap items-center gap-x-2.5 gap-y-2 border-b py-2.5 pr-16 pl-5">
      <h1 className="text-title font-semibold">Build</h1>
      <span
        aria-hidden
        className={cn(
          'text-small text-text-3',
          (livePrompt || isNewPrompt) && 'max-[1300px]:hidden',
        )}
      >
        Build a
      </span>
      <Segments
        label="Build a"
        segments={kinds.map((kind) => ({ value: kind, label: KINDS[kind].label }))}
        value={buildKind}
        onChange={onChangeKind}
      />
      {/* In a narrow window, what belongs to saving goes up before it. */}
      <div className="hidden basis-full max-[1080px]:order-1 max-[1080px]:block" />
      <div className="flex min-w-0 flex-1 items-center gap-3 max-[1080px]:order-1 max-[700px]:basis-full">
        <Input
          ref={nameField}
          autoFocus={asksForName}
          aria-label={nameLabel}
          placeholder={isNewPrompt ? 'Name this prompt…' : nameLabel}
          value={promptName}
          onChange={({ target }) => change((held) => ({ ...held, promptName: target.value }))}
          className="h-8 max-w-80 font-medium"
        />
        {livePrompt && <HeaderMarks entry={promptToEntry(livePrompt)} />}
      </div>
      <div className="flex items-center gap-2 max-[1080px]:order-1">
        {onCancel && (
          <Button variant="ghost" size="sm" disabled={saving} onClick={onCancel}>
            Cancel
          </Button>
        )}
        <CanvasTools composition={composition} change={change} />
      </div>
      <div className="ml-auto flex flex-wrap items-center justify-end gap-2">
        <ApplyButton
          whyDisabled={whyDisabled}
          justSaved={justSaved}
          {...saveProps('Apply', 'dynamic', false)}
        />
        {isNewPrompt ? (
          <>
            <Hint text={whyDisabled ?? 'Keeps its wording as it is now'}>
              {saveButton('Save as Static', 'static', { variant: 'outline' })}
            </Hint>
            <Hint text={whyDisabled ?? 'Follows its blocks when they change'}>
              {saveButton(CREATE_LABELS.prompt, 'dynamic')}
            </Hint>
          </>
        ) : (
          saveButton(activePrompt ? update : CREATE_LABELS[buildKind], 'dynamic', {
            title: whyDisabled,
          })
        )}
      </div>
    </header>
  )
})

function CanvasTools({ composition, change }: Pick<Build, 'composition'> & Changing) {
  return (
    <>
      <div className="flex">
        <IconButton
          label="Undo"
          disabled={composition.past.length === 0}
          onClick={() => change(undoCanvas)}
        >
          <Undo2 aria-hidden />
        </IconButton>
        <IconButton
          label="Redo"
          disabled={composition.future.length === 0}
          onClick={() => change(redoCanvas)}
        >
          <Redo2 aria-hidden />
        </IconButton>
      </div>
      <Button
        variant="outline"
        size="sm"
        title="Clear"
        disabled={composition.state.entries.length === 0}
        onClick={() => change(clearCanvas())}
      >
        <Trash2 aria-hidden />
        <span className="max-[1300px]:sr-only">Clear</span>
      </Button>
    </>
  )
}
