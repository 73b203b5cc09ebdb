import type { SkillFileSummary } from '../../shared/schemas/skills.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { Button } from '../foundation/controls/Button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../foundation/controls/Dialog.tsx'
import { FieldError } from '../foundation/controls/FieldError.tsx'
import { useAnswer } from '../foundation/useAnswer.ts'
import { useLastShown } from '../foundation/useLastShown.ts'

interface SkillFileViewerProps {
  skillId: string
  /** Null while the dialog is closed. */
  file: SkillFileSummary | null
  onClose: () => void
}

export function SkillFileViewer({ skillId, file, onClose }: SkillFileViewerProps) {
  const { shown, round } = useLastShown(file)
  if (!shown) return null
  return (
    <Dialog open={file !== null} onOpenChange={onClose}>
      <DialogContent className="max-w-2xl">
        <DialogHeader>
          <DialogTitle className="font-mono">{shown.path}</DialogTitle>
          <DialogDescription>Read only. Edit the Skill to change its files.</DialogDescription>
        </DialogHeader>
        <FileText key={round} skillId={skillId} fileId={shown.id} />
        <DialogFooter>
          <Button variant="outline" onClick={onClose}>
            Close
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

function FileText({ skillId, fileId }: { skillId: string; fileId: string }) {
  const { answer: file, problem } = useAnswer(
    () => apiClient.prompts.files.get(skillId, fileId),
    [skillId, fileId],
  )
  if (problem) {
    return <FieldError>This file couldn't be opened. Try again in a moment.</FieldError>
  }
  if (!file) return <p className="text-text-3">Opening the file…</p>
  if (file.unreadable) return <FieldError>This file is damaged and can’t be read.</FieldError>
  return (
    <pre className="max-h-[60dvh] overflow-y-auto rounded-card border bg-chrome p-3 font-mono text-small wrap-anywhere whitespace-pre-wrap">
      {file.text}
    </pre>
  )
}
