import { Button } from '../../foundation/controls/Button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../foundation/controls/Dialog.tsx'
import { Message } from '../../foundation/controls/Message.tsx'
import { useLastShown } from '../../foundation/useLastShown.ts'

export interface ImportNotes {
  /** Of the new Skill. */
  name: string
  fixes: readonly string[]
  notImported: readonly string[]
  warnings: readonly string[]
}

interface SkillImportReportProps {
  /** Null while there is nothing to tell. */
  report: { problem: string } | ImportNotes | null
  onClose: () => void
}

/** What an import has changed and left out, or why it brought nothing. */
export function SkillImportReport({ report, onClose }: SkillImportReportProps) {
  const { shown } = useLastShown(report)
  if (!shown) return null
  const hasFailed = 'problem' in shown
  return (
    <Dialog open={report !== null} onOpenChange={onClose}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{hasFailed ? "This Skill can't be imported" : 'Skill imported'}</DialogTitle>
          <DialogDescription>
            {hasFailed
              ? 'Nothing was added to your library.'
              : `‘${shown.name}’ is in your library. Here is what to know about it.`}
          </DialogDescription>
        </DialogHeader>
        {hasFailed ? <Message kind="problem">{shown.problem}</Message> : <Notes {...shown} />}
        <DialogFooter>
          <Button variant="outline" onClick={onClose}>
            Close
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

function Notes({ fixes, notImported, warnings }: ImportNotes) {
  const sections = [
    { title: 'Changed to fit', lines: fixes },
    { title: 'Not brought in', lines: notImported },
    { title: 'Worth knowing', lines: warnings },
  ]
  return (
    <div className="flex max-h-[50dvh] flex-col gap-4 overflow-y-auto">
      {sections
        .filter(({ lines }) => lines.length > 0)
        .map(({ title, lines }) => (
          <section key={title} className="flex flex-col gap-1.5">
            <h3 className="text-caption font-medium text-text-3">{title}</h3>
            {lines.map((line, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: two lines may say the same
              <Message key={index} kind="warning">
                {line}
              </Message>
            ))}
          </section>
        ))}
    </div>
  )
}
