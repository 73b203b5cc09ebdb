import { Blocks, CodeXml, Plus } from 'lucide-react'
import { memo, type Ref, useCallback } from 'react'
import { Button } from '../foundation/controls/Button.tsx'
import { cn } from '../foundation/controls/cn.ts'
import { focusBefore } from '../foundation/controls/keepFocus.ts'
import { Message } from '../foundation/controls/Message.tsx'
import { Segments } from '../foundation/controls/Segments.tsx'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { MissingBlockWarning } from '../items/prompts/MissingBlockWarning.tsx'
import { FrontMatterCard } from '../items/skills/FrontMatterCard.tsx'
import type { FrontMatterState } from '../items/skills/frontMatter.ts'
import { BlockCards } from './canvas/BlockCards.tsx'
import { CanvasDropzone } from './canvas/CanvasDropzone.tsx'
import { NewInstead } from './canvas/NewInstead.tsx'
import { CodeView } from './code/CodeView.tsx'
import type { CanvasView } from './composition/build.ts'
import { lastName } from './composition/canvasBlocks.ts'
import { removeReferences, startCodeEdit } from './composition/changes.ts'
import { codeToShow } from './saving/blocksCode.ts'
import type { BuildData } from './useBuild.ts'
import type { BuiltSkill } from './useBuiltSkill.ts'

const VIEWS = [
  { value: 'visual', label: 'Visual', icon: <Blocks aria-hidden /> },
  { value: 'code', label: 'Code', icon: <CodeXml aria-hidden /> },
] as const

interface CanvasBarActions {
  // Always the same functions.
  onShowView: (view: CanvasView) => void
  onAddNewBlock: (type: string) => void
}

interface CompositionPaneProps extends BuildData, CanvasBarActions {
  canvas: Ref<HTMLDivElement>
  /** Null unless a Skill is built. */
  skillMd: BuiltSkill | null
  /** Always the same function. */
  onEditBlock: (instanceId: string) => void
}

/** The blocks of a prompt or a Skill, as cards or as code. */
export function CompositionPane({
  canvas,
  skillMd,
  onShowView,
  onAddNewBlock,
  onEditBlock,
  ...data
}: CompositionPaneProps) {
  const { build, change, blocks, gone, libraryId, areBlocksKnown } = data
  const { canvasView, composition, codeEditText, activePrompt, skill } = build
  const missing = areBlocksKnown
    ? gone.map((id) => ({ id, name: lastName(blocks.removedNames, id), libraryId: null }))
    : []
  const removed = missing.filter(({ name }) => name !== null)
  const changeFrontMatter = useCallback(
    (frontMatter: FrontMatterState) =>
      change((held) => ({ ...held, skill: { ...held.skill, frontMatter } })),
    [change],
  )
  const changeDescription = useCallback(
    (description: string) => change((held) => ({ ...held, description })),
    [change],
  )

  return (
    <>
      <CanvasBar
        view={canvasView}
        isSkill={skillMd !== null}
        onShowView={onShowView}
        onAddNewBlock={onAddNewBlock}
      />
      {data.haveBlocksFailed && (
        <Message kind="warning">
          Some blocks of this prompt couldn’t be read, so it can’t be saved yet. Trying again…
        </Message>
      )}
      <MissingBlockWarning
        removed={removed}
        unavailable={missing.filter(({ name }) => name === null)}
        action={
          removed.length > 0 && (
            <Button
              variant="outline"
              size="row"
              onClick={(event) => {
                focusBefore(event.currentTarget)
                change(removeReferences(new Set(removed.map(({ id }) => id))))
              }}
            >
              Take {removed.length === 1 ? 'it' : 'them'} out
            </Button>
          )
        }
      />
      {canvasView === 'visual' ? (
        <>
          {skillMd && (
            <FrontMatterCard
              state={skill.frontMatter}
              onChange={changeFrontMatter}
              description={build.description}
              onChangeDescription={changeDescription}
              maxCharCount={build.maxCharCount}
              messages={skillMd.messages}
            />
          )}
          <CanvasDropzone
            ref={canvas}
            isEmpty={composition.state.entries.length === 0}
            emptyMessage="Drag blocks here to build your prompt"
            emptyAction={
              <>
                <FirstBlockButton onAddNewBlock={onAddNewBlock} />
                <NewInstead build={build} change={change} />
              </>
            }
          >
            {areBlocksKnown || blocks.lookup.size > 0 ? (
              <BlockCards
                build={build}
                change={change}
                blocks={blocks}
                libraryId={libraryId}
                onEdit={onEditBlock}
              />
            ) : (
              <li className="px-2 text-text-3">Loading…</li>
            )}
          </CanvasDropzone>
        </>
      ) : (
        <CodeView
          shown={codeToShow(build, blocks)}
          typed={codeEditText}
          canEdit={areBlocksKnown}
          onStartEdit={() => change(startCodeEdit(codeToShow(build, blocks)))}
          onChange={(code) => change((held) => ({ ...held, codeEditText: code }))}
          ownerPromptId={activePrompt?.id ?? null}
        />
      )}
    </>
  )
}

/** Only in an empty library, where there is nothing to drag yet. */
function FirstBlockButton({ onAddNewBlock }: Pick<CanvasBarActions, 'onAddNewBlock'>) {
  const { blocks, config, loading } = useAppData()
  const [type] = config.blockTypes
  if (loading || blocks.length > 0 || !type) return null
  return (
    <Button size="sm" onClick={() => onAddNewBlock(type)}>
      Write a first block
    </Button>
  )
}

interface CanvasBarProps extends CanvasBarActions {
  view: CanvasView
  isSkill: boolean
}

const CanvasBar = memo(({ view, isSkill, onShowView, onAddNewBlock }: CanvasBarProps) => {
  const { config, loading } = useAppData()
  const cannotAdd = loading || config.blockTypes.length === 0
  return (
    <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
      <Segments label="Canvas view" segments={VIEWS} value={view} onChange={onShowView} />
      <p
        className={cn(
          'min-w-0 flex-1 text-text-3',
          view === 'visual'
            ? '@max-[640px]/canvas:sr-only'
            : '@max-[640px]/canvas:order-last @max-[640px]/canvas:basis-full',
        )}
      >
        {viewDescription(view, isSkill)}
      </p>
      <Button
        variant="outline"
        size="sm"
        disabled={cannotAdd}
        title={cannotAdd ? 'Loading block types…' : undefined}
        onClick={() => onAddNewBlock(config.blockTypes[0])}
        className="ml-auto"
      >
        <Plus aria-hidden />
        Embedded Block
      </Button>
    </div>
  )
})

function viewDescription(view: CanvasView, isSkill: boolean): string {
  if (view === 'visual') {
    return `Build a ${isSkill ? 'Skill' : 'prompt'} by dragging blocks into the canvas.`
  }
  const line = "Your prompt's blocks as code. Changes here become the prompt when you save."
  return isSkill ? `${line} The Skill's fields are edited on the Visual view.` : line
}
