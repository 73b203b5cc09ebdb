import { Dialog, DialogContent } from '../../foundation/controls/Dialog.tsx'
import type { SkillFileDraft } from './files.ts'
import { LinkedFileForm } from './LinkedFileForm.tsx'
import type { SkillFileFormProps } from './SkillFileForm.tsx'
import { TextFileForm } from './TextFileForm.tsx'

/** A file to add, or one to change. */
export type SkillFileRequest = { adds: 'text' | 'link' } | { edits: SkillFileDraft }

interface SkillFileDialogProps extends Omit<SkillFileFormProps, 'edited'> {
  request: SkillFileRequest
}

/** Changes the list of files, not the library. Closing it drops what was typed. */
export function SkillFileDialog({ request, ...form }: SkillFileDialogProps) {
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
