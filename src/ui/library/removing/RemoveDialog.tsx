import { Archive, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { RECENTLY_DELETED_DAYS } from '../../../shared/libraries.ts'
import { counted } from '../../../shared/text/counted.ts'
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
import { nameInText } from '../../foundation/nameInText.ts'
import { useRequest } from '../../foundation/useRequest.ts'
import type { RemoveRequest } from '../contracts.ts'
import { UseWarning } from './UseWarning.tsx'

interface RemoveDialogProps {
  request: RemoveRequest
  open: boolean
  onClose: () => void
}

/** Both ways to get items out of the way, and what each means for whoever uses them. */
export function RemoveDialog({ request, open, onClose }: RemoveDialogProps) {
  const { count = 1, usedByPrompts = [], usedBySets = [], usedBySkills = [] } = request
  const { run, running, problem } = useRequest()
  const [chosen, setChosen] = useState<'onArchive' | 'onDelete'>()
  const close = () => running || onClose()

  /** For the button of one of the two ways; with many items, either takes a while. */
  const buttonFor = (way: 'onArchive' | 'onDelete') => ({
    busy: running && chosen === way,
    disabled: running && chosen !== way,
    onClick() {
      setChosen(way)
      run(() => request[way]().then(onClose))
    },
  })

  return (
    <Dialog open={open} onOpenChange={close}>
      <DialogContent role="alertdialog">
        <DialogHeader>
          <DialogTitle>{titleOf(request)}</DialogTitle>
          <DialogDescription>{descriptionOf(request)}</DialogDescription>
        </DialogHeader>
        {usedByPrompts.length > 0 && (
          <UseWarning names={usedByPrompts}>
            <PromptWarning isOneBlock={count === 1} promptCount={usedByPrompts.length} />
          </UseWarning>
        )}
        {usedBySets.length > 0 && (
          <UseWarning names={usedBySets}>
            <SetWarning isOnePrompt={count === 1} setCount={usedBySets.length} />
          </UseWarning>
        )}
        {usedBySkills.length > 0 && (
          <UseWarning names={usedBySkills}>
            {skillWarning(count === 1, usedBySkills.length)}
          </UseWarning>
        )}
        <FieldError>{problem}</FieldError>
        <DialogFooter>
          <Button variant="outline" disabled={running} onClick={close}>
            Cancel
          </Button>
          <Button variant="outline" {...buttonFor('onArchive')}>
            <Archive aria-hidden />
            Archive
          </Button>
          <Button variant="destructive" {...buttonFor('onDelete')}>
            <Trash2 aria-hidden />
            {isAllInTeam(request) ? 'Delete for everyone' : 'Delete'}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

function titleOf({ itemName, itemKind = 'item', count = 1 }: RemoveRequest): string {
  if (count > 1) return `Remove ${count} ${itemKind}s?`
  return itemName ? `Remove ${itemKind} “${nameInText(itemName)}”?` : `Remove ${itemKind}?`
}

function isAllInTeam({ count = 1, teamLibraryName, teamCount = count }: RemoveRequest): boolean {
  return Boolean(teamLibraryName) && teamCount === count
}

function descriptionOf(request: RemoveRequest): string {
  const { count = 1, teamLibraryName: team, teamCount = count } = request
  const it = count === 1 ? 'it' : 'them'
  if (isAllInTeam(request)) {
    return `Archive keeps ${it} out of the way for everyone in ${team}, and anyone can bring ${it} back. Delete removes ${it} for everyone in ${team}; a library owner can restore ${it} from Recently deleted for ${RECENTLY_DELETED_DAYS} days.`
  }
  const own = `Archive keeps ${it} out of the way until you bring ${it} back. Delete moves ${it} to Recently deleted, where you can restore ${it} for ${RECENTLY_DELETED_DAYS} days.`
  if (!team) return own
  const [are, they, them] = teamCount === 1 ? ['is', 'it goes', 'it'] : ['are', 'they go', 'them']
  return `${own} ${teamCount} of them ${are} in ${team}: ${they} for everyone there, and once deleted, only a library owner can restore ${them}.`
}

function PromptWarning(props: { isOneBlock: boolean; promptCount: number }) {
  const [theBlock, it, itIs] = props.isOneBlock
    ? ['the block', 'it', 'it’s']
    : ['those blocks', 'them', 'they’re']
  const [prompt, its] = props.promptCount === 1 ? ['prompt', 'its'] : ['prompts', 'their']
  return (
    <>
      Used by {props.promptCount} dynamic {prompt}. Archive keeps the composed text intact and marks{' '}
      {theBlock} as <strong className="font-strong">Archived</strong> in {its} preview. Delete shows{' '}
      {it} as <code>[Block removed: name]</code> with a warning until {itIs} restored.
    </>
  )
}

function SetWarning(props: { isOnePrompt: boolean; setCount: number }) {
  const [it, itIs] = props.isOnePrompt ? ['it', 'it’s'] : ['them', 'they’re']
  const [set, thatSet] = props.setCount === 1 ? ['set', 'that set'] : ['sets', 'those sets']
  return (
    <>
      Used by {props.setCount} prompt {set}. Archive keeps {it} running in {thatSet}. Delete shows{' '}
      {it} as <code>[Prompt removed: name]</code> until {itIs} restored.
    </>
  )
}

function skillWarning(isOneDocument: boolean, skillCount: number): string {
  const [them, their] = skillCount === 1 ? ['it', 'its'] : ['them', 'their']
  const theDocumentIs = isOneDocument ? 'the document is' : 'the documents are'
  return `Used by ${counted(skillCount, 'Skill')}. Archive keeps ${them} working. Delete stops ${their} download until ${theDocumentIs} restored.`
}
