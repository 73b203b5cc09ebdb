import { useState } from 'react'
import { AppError } from '../../../../shared/errors.ts'
import { writtenText } from '../../../../shared/markdown/writtenText.ts'
import type { ResolvedText } from '../../../../shared/text/variables.ts'
import { apiClient } from '../../../foundation/api/apiClient.ts'
import { problemSentence } from '../../../foundation/api/problemSentence.ts'
import { useCopied } from '../../../foundation/useCopied.ts'
import { useRequest } from '../../../foundation/useRequest.ts'
import type { RuntimeFormResult } from '../../../items/runtime/RuntimeValuesForm.tsx'
import { answeredText, hasAnswers } from '../../../items/runtime/runtimeFields.ts'
import {
  dropValues,
  type HeldValues,
  valuesFor,
} from '../../../items/runtime/useReturningValues.ts'
import { type FinishedEntry, readFinished } from '../../../items/text/finishedEntry.ts'
import type { ArtifactEntry } from '../../../library/entries/entries.ts'
import { copyMarkdownToClipboard } from '../../../markdown/copyMarkdown.ts'
import { type CopyPlan, planCopy } from './copyPlan.ts'

/** What the panel's host can do with a finished prompt, besides copying it. */
export interface RunAction {
  label: string
  hint: string
  /** To be known before values are filled in for it. */
  note?: string
  /** Fails when it did not happen. */
  run: (text: string, entry: ArtifactEntry) => Promise<void>
}

/** The values that a copy or run waits for. */
export interface PendingRun extends ResolvedText {
  entry: ArtifactEntry
  /** Else it is copied. */
  isRun: boolean
  /** Gives what is copied or run, as it is by then. */
  read: () => Promise<FinishedEntry>
  isSkill: boolean
  charLimit: number | null
  held: HeldValues
}

/** By entry: who looks at another one meanwhile finds what they had typed. */
const pendingRuns = new Map<string, PendingRun>()

/** Opens what was typed for an entry in the panel. */
export const VALUES_OPENER = 'values beside the chat'

export function runOwner({ entry: { key, name } }: PendingRun) {
  return { key: `${VALUES_OPENER}: ${key}`, what: valuesFor(name), opener: VALUES_OPENER }
}

/** For the next preview of its entry. */
export function resumeRun(pending: PendingRun) {
  pendingRuns.set(pending.entry.key, pending)
}

/**
 * Copies the entry as it is now, or runs it. `runAction` is what the host can do with it at this
 * moment: while values are filled in, the person may have gone to another tab.
 */
export function useEntryRun(entry: ArtifactEntry, runAction: RunAction | null) {
  const [pending, showPending] = useState(() => {
    const left = pendingRuns.get(entry.key)
    return left?.held.current && hasAnswers(left.held.current) ? left : null
  })
  const [refused, setRefused] = useState<readonly string[]>([])
  const { run, running: busy, problem, setProblem } = useRequest()
  const { copied, showCopied } = useCopied()

  function setPending(next: PendingRun | null) {
    if (next) pendingRuns.set(entry.key, next)
    else pendingRuns.delete(entry.key)
    showPending(next)
  }

  async function deliver(plan: Extract<CopyPlan, { text: string }>, isRun: boolean) {
    const { kind, text } = plan
    const action = isRun ? runAction : null
    try {
      const isMarkdown = kind === 'text'
      if (action) return await action.run(isMarkdown ? writtenText(text) : text, entry)
      await (isMarkdown ? copyMarkdownToClipboard(text) : navigator.clipboard.writeText(text))
    } catch (error) {
      const otherwise = action ? `${action.label} didn't work.` : "Couldn't copy to the clipboard."
      throw new AppError(503, problemSentence(error, otherwise))
    }
    showCopied()
  }

  function askFor(
    finished: FinishedEntry,
    { isRun, read, held }: Pick<PendingRun, 'isRun' | 'read' | 'held'>,
  ) {
    const { skill, maxCharCount: charLimit = null, preview } = finished
    const isSkill = skill !== undefined
    setPending({ ...finished, ...preview, entry, isRun, read, held, isSkill, charLimit })
  }

  function start(isRun: boolean, read = () => readFinished(entry)) {
    if (busy) return
    setRefused([])
    void run(async () => {
      const finished = await read()
      const plan = planCopy(finished)
      if (plan.kind === 'refused') setRefused(plan.problems)
      else if (plan.kind === 'ask') askFor(finished, { isRun, read, held: { current: null } })
      else await deliver(plan, isRun)
    })
  }

  /** Fails where the form must stay open, with what was typed. */
  async function finish({ values, entries }: RuntimeFormResult) {
    if (!pending) return
    const { isRun, isSkill, read } = pending
    // The person may have changed it on another screen, with the form left open here. And
    // whether a Skill is in order may hang on what was filled in.
    const latest = await (isSkill ? readFinished(entry, values) : read())
    const asked = new Set(pending.runtime.map(({ name }) => name))
    const asksForMore = latest.runtime.some(({ name }) => !asked.has(name))
    setProblem(asksForMore ? 'This has changed meanwhile. Fill in what it also asks for.' : '')
    if (asksForMore) return askFor(latest, pending)
    const plan: CopyPlan = isSkill
      ? planCopy(latest, true)
      : { kind: 'text', text: answeredText(latest, values) }
    if (plan.kind === 'refused') {
      setRefused(plan.problems)
      dropValues(runOwner(pending), pending.held.current, pending)
    } else if (plan.kind !== 'ask') {
      await deliver(plan, isRun)
      apiClient.rememberedValues.remember(entries).catch(() => {})
    }
    setPending(null)
  }

  const awaited = pending?.isRun ? runAction : null
  const cancel = () => setPending(null)
  return { start, finish, cancel, pending, awaited, refused, problem, busy, copied }
}
