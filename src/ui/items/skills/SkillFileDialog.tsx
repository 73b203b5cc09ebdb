import { useRef } from 'react'
import { Dialog, DialogContent } from '../../foundation/controls/Dialog.tsx'
import { dropText } from '../../foundation/state/droppedText.ts'
import type { SkillFileDraft } from './files.ts'
import { LinkedFileForm } from './LinkedFileForm.tsx'
import { SKILL_FILE, type SkillFileFormProps, type TypedFile } from './SkillFileForm.tsx'
import { TextFileForm } from './TextFileForm.tsx'

/** A file to add, or one to change. */
export type SkillFileRequest = { adds: 'text' | 'link' } | { edits: SkillFileDraft }

interface SkillFileDialogProps extends Omit<SkillFileFormProps, 'edited' | 'typed'> {
  request: SkillFileRequest
}

/** What was typed, and where. */
export interface HeldFile extends TypedFile {
  request: SkillFileRequest
}

/** Changes the list of files, not the library. What was typed comes back with one click. */
export function SkillFileDialog({ request, onDone, onClose, ...props }: SkillFileDialogProps) {
  const typed = useRef<TypedFile>(null)
  const form: Omit<SkillFileFormProps, 'edited'> = {
    ...props,
    typed,
    onDone(file) {
      onDone(file)
      onClose()
    },
    onClose() {
      if (typed.current) {
        const held: HeldFile = { request, ...typed.current }
        dropText({ key: SKILL_FILE, held, what: 'Your file' })
      }
      onClose()
    },
  }
  const edited = 'edits' in request ? request.edits : null
  const isLink = 'edits' in request ? request.edits.kind === 'link' : request.adds === 'link'
  return (
    <Dialog open={form.open} onOpenChange={form.onClose}>
      <DialogContent className={isLink ? undefined : 'max-w-2xl'}>
        {isLink ? (
          <LinkedFileForm edited={edited} {...form} />
        ) : (
          <TextFileForm edited={edited} {...form} />
        )}
      </DialogContent>
    </Dialog>
  )
}
