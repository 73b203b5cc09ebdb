import { useState } from 'react'
import { AppError } from '../../../../shared/errors.ts'
import { writtenText } from '../../../../shared/markdown/writtenText.ts'
import { askingForOldNames, type ResolvedText } from '../../../../shared/text/variables.ts'
import { apiClient } from '../../../foundation/api/apiClient.ts'
import { problemSentence } from '../../../foundation/api/problemSentence.ts'
import { keepOffering } from '../../../foundation/state/droppedText.ts'
import { useCopied } from '../../../foundation/useCopied.ts'
import { useRequest } from '../../../foundation/useRequest.ts'
import type { RuntimeFormResult } from '../../../items/runtime/RuntimeValuesForm.tsx'
import { answeredText } from '../../../items/runtime/runtimeFields.ts'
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

export interface RunRequest extends Pick<ArtifactEntry, 'kind' | 'id'> {
  /** Else it is copied. */
  isRun: boolean
  /** Gives what is copied or run, as it is by then. */
  read: () => Promise<FinishedEntry>
}

/** The values that a copy or run waits for. */
interface PendingRun extends ResolvedText {
  how: RunRequest
  isSkill: boolean
  charLimit: number | null
}

/**
 * Copies the entry as it is now, or runs it. `runAction` is what the host can do with it at this
 * moment: while values are filled in, the person may have gone to another tab.
 */
export function useEntryRun(entry: ArtifactEntry, runAction: RunAction | null) {
  const [pending, setPending] = useState<PendingRun | null>(null)
  const [refused, setRefused] = useState<readonly string[]>([])
  const { run, running: busy, problem } = useRequest()
  const { copied, showCopied } = useCopied()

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

  function askFor(finished: FinishedEntry, how: RunRequest) {
    const { skill, maxCharCount: charLimit = null, preview } = finished
    setPending({ ...finished, ...preview, how, isSkill: skill !== undefined, charLimit })
  }

  /** `typed`: the names of what was filled in already, and comes back. */
  async function start(
    isRun: boolean,
    read = () => readFinished(entry),
    typed: readonly string[] = [],
  ) {
    if (busy) return keepOffering()
    const { kind, id } = entry
    setRefused([])
    let asks = false
    await run(async () => {
      const finished = askingForOldNames(await read(), typed)
      const plan = planCopy(finished)
      asks = plan.kind === 'ask'
      if (plan.kind === 'refused') setRefused(plan.problems)
      else if (plan.kind === 'ask') askFor(finished, { kind, id, isRun, read })
      else await deliver(plan, isRun)
    })
    if (!asks) keepOffering()
  }

  async function finish({ values, entries }: RuntimeFormResult) {
    if (!pending) return
    const { isSkill, how } = pending
    // The person may have changed it on another screen, with the form left open here. And
    // whether a Skill is in order may hang on what was filled in.
    const typed = entries.filter(({ value }) => value !== '').map(({ name }) => name)
    const latest = askingForOldNames(
      await (isSkill ? readFinished(entry, values) : how.read()),
      typed,
    )
    const asked = new Set(pending.runtime.map(({ name }) => name))
    const asks = new Set(latest.runtime.map(({ name }) => name))
    const unused = typed.filter((name) => !asks.has(name))
    const isMore = !asks.isSubsetOf(asked)
    if (isMore || unused.length > 0) {
      askFor(latest, how)
      const news = [
        'This has changed meanwhile.',
        ...(unused.length > 0 ? [`It no longer asks for ${unused.join(', ')}.`] : []),
        ...(isMore ? ['Fill in what it also asks for.'] : []),
      ]
      throw new AppError(409, news.join(' '))
    }
    const plan: CopyPlan = isSkill
      ? planCopy(latest, true)
      : { kind: 'text', text: answeredText(latest, values) }
    if (plan.kind === 'ask') return
    if (plan.kind === 'refused') {
      throw new AppError(422, ["This Skill can't be copied yet.", ...plan.problems].join(' '))
    }
    await deliver(plan, how.isRun)
    apiClient.rememberedValues.remember(entries).catch(() => {})
  }

  const awaited = pending?.how.isRun ? runAction : null
  const close = () => setPending(null)
  return { start, finish, close, pending, awaited, refused, problem, busy, copied }
}
