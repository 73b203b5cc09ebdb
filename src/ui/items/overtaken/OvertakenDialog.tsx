/*
 * Asks the person how to go on with a save when the item was changed, deleted or moved meanwhile.
 * The question waits in a store outside React, and the choice goes back through the `answer`
 * function that came with it: 'replace' goes through with the save, 'goBack' returns to the form,
 * and 'leave' keeps the stored text. Only a changed item offers 'leave', and then the person's own
 * text is held here, so that it can still be copied from a small notice once the dialog is closed.
 */
import { X } from 'lucide-react'
import { use, useMemo, useState, useSyncExternalStore } from 'react'
import { promptItemKind } from '../../../shared/text/categories.ts'
import { DiffText } from '../../assist/rewrite/DiffText.tsx'
import { diffLines } from '../../assist/rewrite/lineDiff.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { CopyLabel } from '../../foundation/controls/CopyLabel.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../foundation/controls/Dialog.tsx'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import { LayersWait } from '../../foundation/controls/layers.ts'
import { QuestionDialog } from '../../foundation/controls/QuestionDialog.tsx'
import { Segments } from '../../foundation/controls/Segments.tsx'
import { nameInText } from '../../foundation/nameInText.ts'
import {
  askedSave,
  onAskedSave,
  type SaveAnswer,
  type SaveQuestion,
} from '../../foundation/overtakenSaves.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useCopied } from '../../foundation/useCopied.ts'
import { useLastShown } from '../../foundation/useLastShown.ts'
import { colleagueBehind } from '../authors.ts'
import { useReadAfresh } from '../form/useReadAfresh.ts'
import { useBlocksById } from '../prompts/useBlocksById.ts'
import { blocksToRead, type OvertakenText, overtakenTexts } from './overtakenTexts.ts'

/** Asks about a save that others were quicker than. */
export function OvertakenDialog() {
  // React compares the results of `askedSave` by identity, so it has to return the same object
  // until the question changes.
  const asked = useSyncExternalStore(onAskedSave, askedSave)
  // `shown` can outlast `asked`: the dialog then still has its content while `isOpen` is already
  // false. `round` serves as the key of the questions below, so a new round mounts them with fresh
  // state.
  const { shown, round } = useLastShown(asked)
  /** What the person has let go of last. */
  const [leftText, setLeftText] = useState('')
  if (!shown) return null
  const { question, answer } = shown
  const isOpen = asked !== null
  if (question.about === 'changed') {
    return (
      <>
        <ChangedQuestion
          key={round}
          isOpen={isOpen}
          question={question}
          onAnswer={(given, mine = '') => {
            // Any answer but 'leave' empties the text, which also takes away a notice left from an
            // earlier question.
            setLeftText(given === 'leave' ? mine : '')
            answer(given)
          }}
        />
        <LeftText key={leftText} text={leftText} onClose={() => setLeftText('')} />
      </>
    )
  }
  // Nothing is left to compare with here, so there are just two answers; closing by Cancel counts
  // as 'goBack'.
  if (question.about === 'deleted') {
    return (
      <QuestionDialog
        open={isOpen}
        title={`This ${question.item.entityType} was deleted meanwhile`}
        cancelLabel="Keep Editing"
        onCancel={() => answer('goBack')}
        confirmLabel="Bring it back"
        onConfirm={() => answer('replace')}
        harmful={false}
      >
        Bring it back with what you have written, or keep editing to copy your text.
      </QuestionDialog>
    )
  }
  // The remaining case is a move, the only one that brings a `libraryId`.
  return (
    <MovedQuestion key={round} isOpen={isOpen} libraryId={question.libraryId} onAnswer={answer} />
  )
}

interface MovedQuestionProps {
  isOpen: boolean
  libraryId: string
  onAnswer: (answer: SaveAnswer) => void
}

function MovedQuestion({ isOpen, libraryId, onAnswer }: MovedQuestionProps) {
  // `refresh` runs once after mounting, and the key from `round` makes that once per question. If
  // it fails, the error is swallowed and the name stays as the list has it.
  const { libraryName, refresh } = useLibraries()
  // It may be a library that was only just made.
  useReadAfresh(refresh)
  return (
    <QuestionDialog
      open={isOpen}
      title={`Save it in “${nameInText(libraryName(libraryId))}”?`}
      cancelLabel="Keep Editing"
      onCancel={() => onAnswer('goBack')}
      confirmLabel="Save there"
      onConfirm={() => onAnswer('replace')}
      harmful={false}
    >
      It was moved there while you were writing. Everybody who has that library can read what you
      save.
    </QuestionDialog>
  )
}

/**
 * 'mine' and 'stored' are also the field names by which a text's side is read (`text[view]`), so
 * they must match those of `OvertakenText`.
 */
const VIEWS = [
  { value: 'changes', label: 'Differences' },
  { value: 'mine', label: 'Yours' },
  { value: 'stored', label: 'The other one' },
] as const

interface ChangedQuestionProps {
  isOpen: boolean
  question: Extract<SaveQuestion, { about: 'changed' }>
  /** `mine`: what the person has written. */
  onAnswer: (answer: SaveAnswer, mine?: string) => void
}

function ChangedQuestion({ isOpen, question, onAnswer }: ChangedQuestionProps) {
  const { save, overtaken, item } = question
  const { prompts } = useAppData()
  const { authors } = useLibraries()
  // Falsy without a stored version or a known colleague; the dialog then names no one and gives
  // the general sentence.
  const colleague = question.stored && colleagueBehind(authors, question.stored)
  // Finds nothing for a block or when `item` is null, which leaves `kind` undefined.
  const prompt = prompts.find(({ id }) => id === item?.id)
  const kind = prompt && promptItemKind(prompt.format, prompt.promptType)
  // A block therefore counts as formatted, as does a prompt of any kind but 'document' and
  // 'skill'; a null item doesn't.
  const isFormatted = item !== null && kind !== 'document' && kind !== 'skill'
  // Memoised so that the hook gets the same value on each render until the save or the overtaken
  // version changes. The texts below are worked out again when `lookup` changes.
  const { lookup } = useBlocksById(useMemo(() => blocksToRead(save, overtaken), [save, overtaken]))
  const texts = useMemo(
    () => overtakenTexts(save, overtaken, lookup, isFormatted),
    [save, overtaken, lookup, isFormatted],
  )
  // One side of all texts with a blank line between them: 'A' and 'B' give 'A\n\nB'. It serves
  // both the Copy button and the text handed over with 'leave'.
  const textOf = (side: 'mine' | 'stored') => texts.map((text) => text[side]).join('\n\n')
  const [view, setView] = useState<(typeof VIEWS)[number]['value']>('changes')
  const { copied, copyText } = useCopied()
  // Whatever closes the dialog without a button, such as Escape, counts as 'goBack', so neither
  // version is given up by accident.
  return (
    <Dialog open={isOpen} onOpenChange={() => onAnswer('goBack')}>
      <DialogContent role="alertdialog" className="max-w-160">
        <DialogHeader>
          <DialogTitle>This was changed meanwhile</DialogTitle>
          <DialogDescription>
            {colleague
              ? `${colleague} has changed this, too.`
              : 'An AI app, another computer or somebody else has changed the same as you.'}{' '}
            Nothing is saved yet: which one do you want to keep?
          </DialogDescription>
        </DialogHeader>
        <div className="flex flex-wrap items-center justify-between gap-2">
          <Segments label="Show" segments={VIEWS} value={view} onChange={setView} />
          {view === 'changes' ? (
            <span aria-hidden className="text-caption text-text-3">
              + yours, − the other one
            </span>
          ) : (
            <Button variant="ghost" size="sm" onClick={() => copyText(textOf(view))}>
              <CopyLabel copied={copied}>Copy</CopyLabel>
            </Button>
          )}
        </div>
        <div className="flex max-h-[45dvh] flex-col gap-3 overflow-y-auto rounded-card border bg-card px-2 py-2.5">
          {texts.map((text) => (
            <section key={text.key} aria-label={text.label}>
              {(texts.length > 1 || text.label !== 'Text') && (
                <h3 className="px-1.5 pb-1 text-caption font-medium text-text-3">{text.label}</h3>
              )}
              {view === 'changes' ? (
                <Differences {...text} />
              ) : (
                <p dir="auto" className="px-1.5 text-body wrap-anywhere whitespace-pre-wrap">
                  {text[view] || <span className="text-text-3">Nothing</span>}
                </p>
              )}
            </section>
          ))}
        </div>
        <DialogFooter>
          <Button variant="outline" onClick={() => onAnswer('goBack')}>
            Keep Editing
          </Button>
          <Button variant="outline" onClick={() => onAnswer('leave', textOf('mine'))}>
            Keep the other one
          </Button>
          <Button onClick={() => onAnswer('replace')}>Keep yours</Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

/** For whoever has let go of the wrong one. */
function LeftText({ text, onClose }: { text: string; onClose: () => void }) {
  const { copied, copyText } = useCopied()
  const isLocked = use(LayersWait)
  // The text stays in the parent's state while the notice is hidden, so it shows up once
  // `LayersWait` no longer holds. The hooks stand above this return because React needs them in
  // the same order on each render.
  if (text === '' || isLocked) return null
  return (
    <div className="fixed bottom-24 left-1/2 z-40 flex -translate-x-1/2 animate-menu-in items-center gap-2 rounded-card border bg-raised py-2 pr-2 pl-3.5 shadow-menu">
      <span role="status">The other one was kept.</span>
      <Button variant="outline" size="row" onClick={() => copyText(text)}>
        <CopyLabel copied={copied}>Copy yours</CopyLabel>
      </Button>
      <IconButton label="Dismiss" size="icon-row" onClick={onClose}>
        <X aria-hidden />
      </IconButton>
    </div>
  )
}

function Differences({ mine, stored }: OvertakenText) {
  // The stored text goes first, as the old side: a line found only in `mine` counts as added and
  // is read out as “Yours: ”. Swapping the two would turn every mark around.
  const lines = useMemo(() => diffLines(stored, mine, { ignoreBlankLines: true }), [stored, mine])
  return <DiffText lines={lines} words={{ added: 'Yours: ', removed: 'The other one: ' }} />
}
