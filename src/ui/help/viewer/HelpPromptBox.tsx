import { useEffect, useId, useState } from 'react'
import type { HelpGuide } from '../../../shared/help/bundle.ts'
import { announce } from '../../foundation/announce.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { useViewing } from './helpContent.ts'

const SHOWN_MS = 2000

/** Hands a guide to an AI chat elsewhere, with the question to begin with. */
export function HelpPromptBox({ prompt }: { prompt: NonNullable<HelpGuide['helpPrompt']> }) {
  const { heading, intro, copy, copied, note } = useViewing().help.helpPromptBox
  const id = useId()
  const [outcome, setOutcome] = useState<{ isCopied: boolean } | null>(null)
  useEffect(() => {
    if (!outcome) return
    const timer = setTimeout(() => setOutcome(null), SHOWN_MS)
    return () => clearTimeout(timer)
  }, [outcome])

  function tell(isCopied: boolean) {
    setOutcome({ isCopied })
    announce(isCopied ? 'Copied the prompt.' : 'The prompt couldn’t be copied.')
  }
  const label = outcome?.isCopied ? copied : 'Couldn’t copy'
  return (
    <section aria-labelledby={id} className="mt-8 rounded-card border p-4">
      <div className="flex items-center gap-3">
        <h2 id={id} className="flex-1 font-semibold">
          {heading}
        </h2>
        <Button
          variant="outline"
          size="sm"
          onClick={() =>
            navigator.clipboard.writeText(prompt.full).then(
              () => tell(true),
              () => tell(false),
            )
          }
        >
          {outcome ? label : copy}
        </Button>
      </div>
      <p className="mt-1 text-text-2">{intro}</p>
      <p className="my-2.5 rounded-row border px-3 py-2">{prompt.short}</p>
      <p className="text-caption text-text-3">{note}</p>
    </section>
  )
}
