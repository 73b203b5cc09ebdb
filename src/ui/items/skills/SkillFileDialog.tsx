import { Dialog, DialogContent } from '../../foundation/controls/Dialog.tsx'
import { currentFile } from './files.ts'
import { LinkedFileForm } from './LinkedFileForm.tsx'
import type { SkillFileFormProps } from './SkillFileForm.tsx'
import { TextFileForm } from './TextFileForm.tsx'

/** Changes the list of files, not the library. What was typed comes back with one click. */
export function SkillFileDialog(form: Omit<SkillFileFormProps, 'edited'>) {
  const { request, files } = form
  const edited = 'edits' in request ? (currentFile(files, request.edits) ?? request.edits) : null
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
