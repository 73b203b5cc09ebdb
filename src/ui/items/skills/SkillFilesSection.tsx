import { ChevronDown, Plus } from 'lucide-react'
import { memo, useId, useState } from 'react'
import type { ListedPrompt } from '../../../shared/items.ts'
import { announce } from '../../foundation/announce.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '../../foundation/controls/DropdownMenu.tsx'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { RetryMessage } from '../../foundation/controls/RetryMessage.tsx'
import { useForgottenText, useOpener } from '../../foundation/state/droppedText.ts'
import { useLastShown } from '../../foundation/useLastShown.ts'
import type { SkillDraft } from './draft.ts'
import { checkDraftFiles, fileRows } from './fileRows.ts'
import type { SkillFileDraft } from './files.ts'
import { SkillFileDialog } from './SkillFileDialog.tsx'
import { SkillFileEntry } from './SkillFileEntry.tsx'
import { fileKey, type HeldFile, type SkillFileRequest } from './SkillFileForm.tsx'
import type { SavedFiles } from './useSavedFiles.ts'

interface SkillFilesSectionProps extends SavedFiles, Pick<SkillDraft, 'files' | 'filesSaved'> {
  onChange: (files: readonly SkillFileDraft[]) => void
  /** As it was built last. */
  skillMd: string
  /** Null: the Skill isn't stored yet. */
  skillId: string | null
  /** Those that can be linked. */
  documents: readonly ListedPrompt[]
  onOpenDocument: (document: ListedPrompt) => void
}

/** The files that a Skill has besides its SKILL.md. Nothing is stored before the Skill is saved. */
export const SkillFilesSection = memo(
  ({
    files,
    filesSaved,
    haveFailed,
    readAgain,
    onChange,
    skillMd,
    skillId,
    documents,
    onOpenDocument,
  }: SkillFilesSectionProps) => {
    const [request, setRequest] = useState<SkillFileRequest | null>(null)
    const { shown, round } = useLastShown(request)
    const titleId = useId()
    useOpener<HeldFile>(fileKey(skillId), ({ request }) => setRequest(request))
    useForgottenText(fileKey(skillId))

    function finish(file: SkillFileDraft) {
      const index = files.findIndex(({ key }) => key === file.key)
      onChange(index === -1 ? [...files, file] : files.with(index, file))
      if (index === -1) announce(`${file.path} added`)
    }

    function list() {
      if (haveFailed && !filesSaved) {
        return (
          <RetryMessage onRetry={readAgain} className="text-text">
            This Skill’s files couldn’t be read. They stay as they are, also when you save.
          </RetryMessage>
        )
      }
      if (!filesSaved) return <p>Loading files…</p>
      if (files.length === 0) {
        return (
          <p>No files yet. Add a file to keep references, scripts or other text with this Skill.</p>
        )
      }
      return (
        <ul className="border-t text-text">
          {fileRows(files, skillMd).map((row, index) => {
            const file = files[index]!
            const document = file.documentId && documents.find(({ id }) => id === file.documentId)
            return (
              <SkillFileEntry
                key={row.key}
                row={row}
                onOpenDocument={document ? () => onOpenDocument(document) : undefined}
                onEdit={() => setRequest({ edits: file })}
                onRemove={() => onChange(files.filter(({ key }) => key !== row.key))}
              />
            )
          })}
        </ul>
      )
    }

    return (
      <section aria-labelledby={titleId} className="flex shrink-0 flex-col gap-2.5 text-text-3">
        <div className="flex items-center justify-between">
          <h2 id={titleId} className="font-medium text-text">
            Files
          </h2>
          <DropdownMenu>
            <DropdownMenuTrigger asChild>
              <Button variant="outline" size="sm" disabled={!filesSaved}>
                <Plus aria-hidden />
                Add file
                <ChevronDown aria-hidden />
              </Button>
            </DropdownMenuTrigger>
            <DropdownMenuContent align="end">
              <DropdownMenuItem onSelect={() => setRequest({ adds: 'text' })}>
                New file
              </DropdownMenuItem>
              <DropdownMenuItem onSelect={() => setRequest({ adds: 'link' })}>
                Link a document
              </DropdownMenuItem>
            </DropdownMenuContent>
          </DropdownMenu>
        </div>
        {list()}
        {checkDraftFiles(files).general.map((problem) => (
          <FieldError key={problem}>{problem}</FieldError>
        ))}
        {shown && (
          <SkillFileDialog
            key={round}
            open={request !== null}
            request={shown}
            files={files}
            areRead={filesSaved !== null}
            skillId={skillId}
            documents={documents}
            onDone={finish}
            onClose={() => setRequest(null)}
          />
        )}
      </section>
    )
  },
)
