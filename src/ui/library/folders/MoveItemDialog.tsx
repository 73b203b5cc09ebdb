import { useMemo, useState } from 'react'
import { type Block, type Folder, PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import type { MovePlan } from '../../../shared/schemas/itemChanges.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../foundation/controls/Dialog.tsx'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { Label } from '../../foundation/controls/Label.tsx'
import { OptionSelect } from '../../foundation/controls/OptionSelect.tsx'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useAnswer } from '../../foundation/useAnswer.ts'
import { useRequest } from '../../foundation/useRequest.ts'
import { folderDescendantIds } from '../entries/folderTree.ts'
import { FolderSelect } from './FolderSelect.tsx'
import { type Along, MoveAlong } from './MoveAlong.tsx'
import { useStayWhileRunning } from './useStayWhileRunning.ts'

interface MoveItemDialogProps extends MoveItemFieldsProps {
  open: boolean
}

/** Asks where to move or copy something. */
export function MoveItemDialog({ open, ...fields }: MoveItemDialogProps) {
  const { work, close } = useStayWhileRunning(fields.onMove, fields.onClose)
  return (
    <Dialog open={open} onOpenChange={close}>
      <DialogContent aria-describedby={undefined}>
        <MoveItemFields {...fields} onMove={work} />
      </DialogContent>
    </Dialog>
  )
}

interface NamedLibrary {
  id: string
  name: string
}

/** What is asked of a move into another library besides the items. */
export interface GoingAlong {
  withoutRemarks?: boolean
  variableIds?: string[]
}

interface MoveItemFieldsProps {
  mode: 'move' | 'copy'
  /** A name in quotes, or how many items. */
  itemName: string
  count?: number
  /** Where it lies now. */
  currentFolderId: string | null
  /** Those that it is, or that are in it. With all in them they are no place for a move. */
  movedFolders?: readonly Folder[]
  /** The libraries that it lies in. */
  currentLibraryIds: readonly string[]
  /** Where it may go to. What lies in several libraries goes within one of those. */
  libraries?: readonly NamedLibrary[] | undefined
  /** The blocks that have to go along into a library. */
  blocksThatMustMove?: (libraryId: string) => Block[]
  /** Tells what else goes along into a library. */
  planMove?: (libraryId: string) => Promise<MovePlan>
  onLeaveOut?: (ids: readonly string[]) => void
  onMove: (folderId: string | null, libraryId: string, along?: GoingAlong) => Promise<void>
  onClose: () => void
}

function MoveItemFields({
  mode,
  itemName,
  count = 1,
  currentFolderId,
  movedFolders = [],
  currentLibraryIds,
  libraries = [],
  blocksThatMustMove,
  planMove,
  onLeaveOut,
  onMove,
  onClose,
}: MoveItemFieldsProps) {
  const { folders } = useAppData()
  const places = useMemo(() => {
    if (mode === 'copy' || movedFolders.length === 0) return folders
    const moved = movedFolders.flatMap(({ id }) => [id, ...folderDescendantIds(folders, id)])
    return folders.filter(({ id }) => !moved.includes(id))
  }, [mode, folders, movedFolders])
  const { libraryName: nameOf, getLibrary } = useLibraries()
  const isInSeveral = currentLibraryIds.length > 1
  const startLibraryId = currentLibraryIds.includes(PERSONAL_LIBRARY_ID)
    ? PERSONAL_LIBRARY_ID
    : (isInSeveral && libraries[0]?.id) || currentLibraryIds[0]!
  const [chosenLibraryId, setLibraryId] = useState<string | null>(null)
  const libraryId = chosenLibraryId ?? startLibraryId
  const [folderId, setFolderId] = useState(currentFolderId)
  /** The blocks that the person is asked about. */
  const [blocks, setBlocks] = useState<Block[]>([])
  const { run, running, problem } = useRequest()

  const hasLibraryChoice = isInSeveral || (mode === 'move' && libraries.length > 1)
  const libraryName = nameOf(libraryId)
  const isPersonal = libraryId === PERSONAL_LIBRARY_ID
  const leavesLibrary = !currentLibraryIds.includes(libraryId)
  const [along, setAlong] = useState<Along>({ remarks: true, variables: true })
  const { answer: plan, problem: planProblem } = useAnswer(
    async () => (leavesLibrary && planMove ? planMove(libraryId) : null),
    [libraryId, itemName],
    'Couldn’t find out what goes along. Close this and try again.',
  )

  function chooseLibrary(id: string) {
    setLibraryId(id)
    setFolderId(id === startLibraryId ? currentFolderId : null)
  }
  const move = () =>
    run(async () => {
      await onMove(folderId, libraryId, {
        ...(!isPersonal && !along.remarks && { withoutRemarks: true }),
        ...(plan?.variables.length &&
          along.variables && { variableIds: plan.variables.map(({ id }) => id) }),
      })
      onClose()
    })
  function submit() {
    const following = leavesLibrary ? (blocksThatMustMove?.(libraryId) ?? []) : []
    setBlocks(following)
    if (following.length === 0) move()
  }

  if (blocks.length > 0) {
    return (
      <BlocksGoAlong
        blocks={blocks}
        itemName={itemName}
        count={count}
        libraryName={libraryName}
        running={running}
        problem={problem}
        onBack={() => setBlocks([])}
        onMove={move}
      />
    )
  }
  return (
    <>
      <DialogHeader>
        <DialogTitle>{mode === 'move' ? `Move ${itemName}` : `Copy ${itemName} to…`}</DialogTitle>
      </DialogHeader>
      {hasLibraryChoice && (
        <div className="flex flex-col gap-1.5">
          <Label htmlFor="move-library">Library</Label>
          <OptionSelect
            id="move-library"
            value={libraryId}
            options={libraries.map(({ id, name }) => ({ value: id, label: name }))}
            onChange={chooseLibrary}
          />
          {isInSeveral && (
            <p className="text-caption text-text-3">
              These are in several libraries. Only those in {libraryName}{' '}
              {mode === 'move' ? 'move' : 'are copied'}.
            </p>
          )}
          {leavesLibrary && (
            <p className="text-caption text-text-3">
              {!isPersonal && `Everyone in ${libraryName} will see it and can use it. `}
              {startLibraryId !== PERSONAL_LIBRARY_ID
                ? `The others in ${nameOf(startLibraryId)} lose it.`
                : getLibrary(startLibraryId)?.location &&
                  `Your other computers lose it, unless they have ${libraryName}, too.`}
            </p>
          )}
        </div>
      )}
      {plan && plan.refusal === null && (
        <MoveAlong
          plan={plan}
          along={along}
          libraryName={libraryName}
          isPersonal={isPersonal}
          leftTeam={startLibraryId === PERSONAL_LIBRARY_ID ? null : nameOf(startLibraryId)}
          onChange={setAlong}
        />
      )}
      <div className="flex flex-col gap-1.5">
        <Label htmlFor="move-target">{hasLibraryChoice ? 'Folder' : 'Destination'}</Label>
        <FolderSelect
          id="move-target"
          folders={places}
          value={folderId}
          onChange={setFolderId}
          libraryId={libraryId}
          rootLabel={isPersonal ? 'My Files (no folder)' : 'No folder'}
        />
        <FieldError>{problem || planProblem || plan?.refusal}</FieldError>
      </div>
      <DialogFooter>
        {plan && plan.refusedIds.length > 0 && plan.refusedIds.length < count && (
          <Button variant="outline" onClick={() => onLeaveOut?.(plan.refusedIds)}>
            Leave out {plan.refusedIds.length} of {count}
          </Button>
        )}
        <Button
          busy={running}
          disabled={leavesLibrary && !!planMove && (!plan || plan.refusal !== null)}
          onClick={submit}
        >
          {mode === 'move' ? 'Move' : 'Copy'}
        </Button>
      </DialogFooter>
    </>
  )
}

interface BlocksGoAlongProps {
  blocks: readonly Block[]
  itemName: string
  count: number
  libraryName: string
  running: boolean
  problem: string
  onBack: () => void
  onMove: () => void
}

function BlocksGoAlong({
  blocks,
  itemName,
  count,
  libraryName,
  running,
  problem,
  onBack,
  onMove,
}: BlocksGoAlongProps) {
  const { libraryName: nameOf } = useLibraries()
  const isOne = blocks.length === 1
  return (
    <>
      <DialogHeader>
        <DialogTitle>Move its blocks too?</DialogTitle>
        <DialogDescription>
          A prompt in {libraryName} can only use blocks from {libraryName}.{' '}
          {isOne ? 'This block moves' : 'These blocks move'} with {itemName}:
        </DialogDescription>
      </DialogHeader>
      <ul className="-my-1 max-h-48 list-disc overflow-y-auto pl-5 wrap-anywhere">
        {blocks.map((block) => (
          <li key={block.id}>
            {block.name}
            {block.libraryId !== PERSONAL_LIBRARY_ID &&
              ` (the others in ${nameOf(block.libraryId)} lose it)`}
          </li>
        ))}
      </ul>
      <p className="text-text-2">
        On computers that have {libraryName}, other prompts of yours that use{' '}
        {isOne ? 'it' : 'them'} keep working, and say what is written there from then on.
      </p>
      <FieldError>{problem}</FieldError>
      <DialogFooter>
        <Button autoFocus variant="outline" disabled={running} onClick={onBack}>
          Back
        </Button>
        <Button busy={running} onClick={onMove}>
          Move {blocks.length + count} items
        </Button>
      </DialogFooter>
    </>
  )
}
