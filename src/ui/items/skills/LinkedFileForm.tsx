import { useId, useState } from 'react'
import type { ListedPrompt } from '../../../shared/items.ts'
import { Label } from '../../foundation/controls/Label.tsx'
import { useFolders } from '../../foundation/state/useAppData.tsx'
import { placesOfNamesakes } from '../../library/entries/namesakes.ts'
import { SearchSelect } from '../../library/SearchSelect.tsx'
import { linkedDocumentName, newLinkedFile, withLink } from './files.ts'
import { SkillFileForm, type SkillFileFormProps, useReturnedFile } from './SkillFileForm.tsx'

/** A document of the library that is also a file of the Skill. */
export function LinkedFileForm({ edited, documents, ...form }: SkillFileFormProps) {
  const returned = useReturnedFile(form.skillId)
  const [documentId, setDocumentId] = useState(returned?.content ?? edited?.documentId ?? null)
  const document = documents.find(({ id }) => id === documentId)
  const id = useId()
  const placeOf = placesOfNamesakes(documents, useFolders())
  const labelOf = (it: ListedPrompt) => [it.name, placeOf(it)].filter(Boolean).join(' · ')

  function finishedFile() {
    if (edited && documentId !== null) {
      return (path: string) => withLink(edited, path, document)
    }
    return document ? (path: string) => newLinkedFile(path, document) : null
  }
  return (
    <SkillFileForm
      {...form}
      edited={edited}
      title={edited ? 'Edit linked document' : 'Link a document'}
      description="Choose a document and the path it appears at in the Skill."
      newContent={documentId === edited?.documentId ? null : documentId}
      finishedFile={finishedFile()}
      before={
        <div className="flex flex-col gap-1.5">
          <Label htmlFor={id}>Document</Label>
          {documents.length === 0 ? (
            <p>There are no documents in this library yet.</p>
          ) : (
            <SearchSelect
              id={id}
              noun="Documents"
              value={documentId}
              label={document ? labelOf(document) : edited ? linkedDocumentName(edited) : ''}
              placeholder="Choose a document"
              choices={() => documents.map((it) => ({ id: it.id, label: labelOf(it) }))}
              onChange={setDocumentId}
            />
          )}
          <p className="text-caption text-text-3">
            The document stays in your library. Its text is read when the Skill is downloaded.
          </p>
        </div>
      }
    />
  )
}
