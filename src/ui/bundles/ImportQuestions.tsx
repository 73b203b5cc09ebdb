import { useState } from 'react'
import type { ImportSummary } from '../../shared/schemas/bundles.ts'
import { QuestionDialog } from '../foundation/controls/QuestionDialog.tsx'
import { useLastShown } from '../foundation/useLastShown.ts'
import { describeCounts } from './bundleTexts.ts'
import type { InspectedBundle } from './inspectWorkspaceFile.ts'
import { WhatElseGoes } from './WhatElseGoes.tsx'

const QUESTIONS = {
  merge: {
    title: 'Import from a file',
    note: "Keeps everything already in your workspace and adds the file's items alongside them. Variables with a name you're already using are skipped rather than overwritten.",
    confirmLabel: 'Import',
  },
  replace: {
    title: 'Replace everything from a file',
    note: 'Wipes your current workspace (folders, blocks, prompts, variables, comments, expected outputs, attachments) and loads the file exactly as it was exported. Use this when restoring from an exported file.',
    confirmLabel: 'Replace everything',
  },
}

interface ImportQuestionsProps {
  mode: ImportSummary['mode']
  /** Null while nobody is to be asked. */
  bundle: InspectedBundle | null
  /** The team whose library is to be replaced; without it, it is one's own. */
  team?: string
  onCancel: () => void
  onConfirm: () => void
}

/** Asks before an import, and twice before a file takes the place of a library. */
export function ImportQuestions({ mode, bundle, team, onCancel, onConfirm }: ImportQuestionsProps) {
  const [isAskedAgain, setAskedAgain] = useState(false)
  const { shown } = useLastShown(bundle)
  const { title, note, confirmLabel } = QUESTIONS[mode]
  function answer(confirmed: boolean) {
    setAskedAgain(confirmed && mode === 'replace' && !isAskedAgain)
    if (!confirmed) onCancel()
    else if (mode === 'merge' || isAskedAgain) onConfirm()
  }
  const answers = { onCancel: () => answer(false), onConfirm: () => answer(true) }
  return (
    <>
      <QuestionDialog
        open={bundle !== null && !isAskedAgain}
        title={team ? `Replace everything in ${team} with this bundle?` : title}
        confirmLabel={confirmLabel}
        harmful={mode === 'replace'}
        {...answers}
      >
        {shown && (
          <p>
            Exported {new Date(shown.exportedAt).toLocaleString()}. Contains{' '}
            {describeCounts(shown.counts)}.
          </p>
        )}
        <p className="mt-2">{team ? `Everyone in ${team} gets the same change.` : note}</p>
      </QuestionDialog>
      <QuestionDialog
        open={bundle !== null && isAskedAgain}
        title={team ? `REPLACE ALL DATA IN “${team}”?` : 'REPLACE ALL WORKSPACE DATA?'}
        confirmLabel={confirmLabel}
        {...answers}
      >
        <p>
          This wipes {team ? 'the' : 'your current'} folders, blocks, prompts, variables, comments,
          expected outputs, and attachments{team && ` of everyone in ${team}`}, then loads the file
          in their place. This cannot be undone (export first if you might want to come back).
        </p>
        <p className="mt-2">
          {team ? (
            'Blocks and prompts that the file doesn’t have go to Recently deleted.'
          ) : (
            <WhatElseGoes ofTeam={shown?.ofTeam} />
          )}
        </p>
        <p className="mt-2">Continue?</p>
      </QuestionDialog>
    </>
  )
}
