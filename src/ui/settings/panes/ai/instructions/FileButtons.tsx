/*
 * Exports the instruction set to a JSON file and imports one in two stages. Choosing a file only
 * parses it into read, and a set held there is what opens the question dialog. Nothing is stored
 * until the person confirms, when replace passes the parsed set to save. Reading and exporting
 * report through the shared request.
 */
import { useState } from 'react'
import { serializeAiInstructionsFile } from '../../../../../shared/ai/instructions/editing.ts'
import type { AiInstructionSet } from '../../../../../shared/ai/instructions/instructionSet.ts'
import { Button } from '../../../../foundation/controls/Button.tsx'
import { FileButton } from '../../../../foundation/controls/FileButton.tsx'
import { QuestionDialog } from '../../../../foundation/controls/QuestionDialog.tsx'
import type { RowRequest } from '../../../../foundation/settings/useRowRequest.ts'
import type { SaveInstructions } from './useInstructions.ts'

interface FileButtonsProps {
  set: AiInstructionSet
  save: SaveInstructions
  request: RowRequest
  onImported: () => void
}

/** The whole set as a file, and back. */
export function FileButtons({ set, save, request, onImported }: FileButtonsProps) {
  // The parsed set that awaits confirmation; null keeps the dialog closed.
  const [read, setRead] = useState<AiInstructionSet | null>(null)

  const choose = (file: File) =>
    request.run(
      async () => {
        // The parser is loaded on first use, so its code isn't needed until someone imports.
        const { readInstructionsFile } = await import('./instructionsFile.ts')
        // If reading or parsing throws, setRead isn't reached and no question appears.
        setRead(readInstructionsFile(await file.text()))
        return undefined
      },
      () =>
        "This file isn't a set of AI assist instructions exported from Brindlewick. Nothing was changed.",
    )

  async function replace(next: AiInstructionSet) {
    // Closes the question before the save starts. The save ignores the latest set and puts the
    // file's set in its place, and onImported runs only if that succeeded.
    setRead(null)
    if (await save(() => next, 'Instructions imported.')) onImported()
  }

  const exportAll = () =>
    request.run(
      async () => {
        const saved = await window.brindleWick!.saveFile(
          'Export AI assist instructions',
          'Brindlewick AI assist instructions.json',
          serializeAiInstructionsFile(set),
          'json',
        )
        // A falsy result gives no message, so nothing claims that a file was written.
        return saved ? 'Instructions exported.' : undefined
      },
      (error) => (error instanceof Error && error.message) || 'Could not export the instructions.',
    )

  return (
    <>
      <FileButton variant="ghost" size="sm" accept="application/json,.json" onChoose={choose}>
        Import…
      </FileButton>
      <Button variant="ghost" size="sm" onClick={exportAll}>
        Export…
      </Button>
      <QuestionDialog
        open={read !== null}
        title="Replace your AI assist instructions with the ones in this file?"
        onCancel={() => setRead(null)}
        confirmLabel="Replace"
        onConfirm={() => read && replace(read)}
      >
        Every entry, the short-text length and any provider’s own instructions are replaced. Export
        first if you might want yours back.
      </QuestionDialog>
    </>
  )
}
