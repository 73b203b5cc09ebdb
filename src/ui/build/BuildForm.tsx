import { GripVertical } from 'lucide-react'
import { useRef, useState } from 'react'
import type { EntityType } from '../../shared/items.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { FieldError } from '../foundation/controls/FieldError.tsx'
import {
  ResizableHandle,
  ResizablePanel,
  StackingPanelGroup,
} from '../foundation/controls/Resizable.tsx'
import { DragArea, type Point } from '../foundation/dragging/DragArea.tsx'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { useIsWriting, useScreenGuard, useScreenHandle } from '../foundation/state/useScreen.ts'
import { useLatestCallback } from '../foundation/useLatestCallback.ts'
import { useStill } from '../foundation/useStill.ts'
import { RemadeItem, RemadeNote } from '../items/form/RemadeItem.tsx'
import { PaneWithNotes } from '../items/PaneWithNotes.tsx'
import { BuildHeader } from './BuildHeader.tsx'
import { CompositionPane } from './CompositionPane.tsx'
import { type DraggedCard, landingIndex, markLanding } from './canvas/dragOntoCanvas.ts'
import { EditedBlock } from './canvas/EditedBlock.tsx'
import { useAnnouncedCards } from './canvas/useAnnouncedCards.ts'
import { useCardsInSight } from './canvas/useCardsInSight.ts'
import { type CanvasEntry, unfinishedBlock } from './composition/build.ts'
import {
  followPrompt,
  moveEntryTo,
  redoCanvas,
  seedFromPrompt,
  undoCanvas,
} from './composition/changes.ts'
import { Palette } from './palette/Palette.tsx'
import { SidePane } from './SidePane.tsx'
import { StepsPane } from './StepsPane.tsx'
import { useSaveBuild } from './saving/useSaveBuild.ts'
import { useSteps } from './steps/useSteps.ts'
import { useAddCard } from './useAddCard.ts'
import { type BuildRequest, useBuild } from './useBuild.ts'
import { useBuiltSkill } from './useBuiltSkill.ts'
import { useSwitches } from './useSwitches.tsx'

/** In pixels: a name can still be told from another. */
const NARROWEST_PALETTE = 176

/** The palette, the canvas and what they make: from the first card to the saved item. */
export function BuildForm({ request }: { request: BuildRequest }) {
  const data = useBuild(request)
  const { build, change, blocks, libraryId, livePrompt, hasNews } = data
  const { entries } = build.composition.state
  const nameField = useRef<HTMLInputElement>(null)
  const saving = useSaveBuild(data, nameField)
  const { addCard, addNewBlock } = useAddCard(change)
  const { leaveCode, switchToView, switchToKind, questions } = useSwitches(build, change)
  const save = useLatestCallback(saving.saveBuild)
  const changeKind = useLatestCallback(switchToKind)
  const showView = useLatestCallback(switchToView)
  const addNew = useLatestCallback((type: string) => leaveCode(() => addNewBlock(type)))
  const addFromPalette = useLatestCallback((kind: EntityType, id: string) =>
    leaveCode(() => addCard(kind, id)),
  )
  const [editedCard, setEditedCard] = useState<string | null>(null)
  const canvas = useRef<HTMLDivElement>(null)
  useCardsInSight(canvas, entries)
  useAnnouncedCards(data)
  const form = useStill<HTMLDivElement>(saving.isStill)

  const { activePrompt } = build
  // A card whose text is being written stays where it is.
  if (livePrompt && !saving.isStill && editedCard === null) {
    if (hasNews && data.hasChanged) change(followPrompt(livePrompt))
    else if ((hasNews || build.isBehind) && !data.hasChanged) change(seedFromPrompt(livePrompt))
  }
  // Others may make it a text, which no card stands for.
  const isRemade = !saving.isStill && livePrompt?.saveMode === 'static'
  const isWriting = useIsWriting()

  const { openItem } = useNavigation()
  const guardScreen = useScreenGuard()
  const opened = request !== null && 'prompt' in request ? request.prompt : null
  const cancel = useLatestCallback(() => {
    if (opened && !saving.isStill) guardScreen(() => openItem('prompt', opened.id))
  })
  const unfinished = unfinishedBlock(build)
  function goToUnfinished({ instanceId }: CanvasEntry) {
    const hasName = build.newBlockDrafts.get(instanceId)?.name.trim() !== ''
    const field = `[data-canvas-entry="${instanceId}"] ${hasName ? '.text-editor' : 'input'}`
    canvas.current?.querySelector<HTMLElement>(field)?.focus()
  }
  useScreenHandle({
    save: () => (unfinished ? goToUnfinished(unfinished) : save('dynamic', true)),
    undo: () => saving.isStill || change(undoCanvas),
    redo: () => saving.isStill || change(redoCanvas),
    ...(opened && { cancelEdit: cancel }),
  })

  const skillMd = useBuiltSkill(build, blocks, libraryId, data.hasChanged)
  const steps = useSteps(entries, activePrompt, libraryId)

  function drop(dragged: DraggedCard, point: Point) {
    const index = landingIndex(canvas.current, dragged, point)
    if (index === null) return
    if (dragged.from === 'palette') addCard(dragged.kind, dragged.id, index)
    else change(moveEntryTo(dragged.instanceId, index))
  }

  if (saving.lastWarning) {
    return (
      <div className="flex h-full flex-col items-center justify-center gap-4 px-5 text-center">
        <p>{saving.lastWarning}</p>
        <Button onClick={saving.goOn}>Continue</Button>
      </div>
    )
  }
  if (isRemade && !isWriting && editedCard === null) return <RemadeItem prompt={livePrompt} />
  return (
    <DragArea<DraggedCard>
      preview={({ name }) => ({ name, icon: GripVertical })}
      markLanding={(dragged, point) => markLanding(canvas.current, dragged, point)}
      onDrop={drop}
    >
      <div ref={form} onFocusCapture={saving.guard.noteFocus} className="flex h-full flex-col">
        <BuildHeader
          activePrompt={activePrompt}
          buildKind={build.buildKind}
          promptName={build.promptName}
          composition={build.composition}
          change={change}
          livePrompt={livePrompt}
          nameField={nameField}
          asksForName={request !== null && opened === null}
          canSave={saving.canSave}
          saving={saving.saving}
          justSaved={saving.justSaved}
          onSave={save}
          onChangeKind={changeKind}
          onCancel={opened && cancel}
        />
        {isRemade && <RemadeNote saveMode="static" className="mx-5 my-2" />}
        <FieldError className="border-b px-5 py-2">{saving.message}</FieldError>
        <StackingPanelGroup autoSaveId="canvas-panes">
          <ResizablePanel
            id="canvas-palette"
            defaultSize="22%"
            minSize={NARROWEST_PALETTE}
            maxSize="35%"
          >
            <Palette isSet={data.isSet} libraryId={libraryId} onAdd={addFromPalette} />
          </ResizablePanel>
          <ResizableHandle />
          <ResizablePanel id="canvas-main" defaultSize="48%" minSize="25%">
            <PaneWithNotes entityType="prompt" item={livePrompt ?? activePrompt}>
              <div className="@container/canvas flex h-full flex-col gap-2.5 scrolls-4 bg-chrome py-3">
                {data.isSet ? (
                  <StepsPane build={build} change={change} steps={steps.steps} canvas={canvas} />
                ) : (
                  <CompositionPane
                    {...data}
                    canvas={canvas}
                    skillMd={skillMd}
                    onShowView={showView}
                    onAddNewBlock={addNew}
                    onEditBlock={setEditedCard}
                  />
                )}
              </div>
            </PaneWithNotes>
          </ResizablePanel>
          <ResizableHandle />
          <ResizablePanel id="canvas-side" defaultSize="30%" minSize="18%" maxSize="45%">
            <SidePane
              build={build}
              change={change}
              blocks={blocks}
              libraryId={libraryId}
              newPlace={data.newPlace}
              savedFiles={data.savedFiles}
              steps={steps}
              skillMd={skillMd}
              held={data.held}
              hasChanged={data.hasChanged}
            />
          </ResizablePanel>
        </StackingPanelGroup>
        {questions}
        <EditedBlock
          instanceId={editedCard}
          build={build}
          change={change}
          blocks={blocks}
          onClose={() => setEditedCard(null)}
        />
      </div>
    </DragArea>
  )
}
