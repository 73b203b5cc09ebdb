import { useState } from 'react'
import {
  askingForOldNames,
  type ResolvedText,
  type RuntimeTemplate,
} from '../../../shared/text/variables.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { keepOffering, useOpener } from '../../foundation/state/droppedText.ts'
import { useCopied } from '../../foundation/useCopied.ts'
import { useLastShown } from '../../foundation/useLastShown.ts'
import { useRequest } from '../../foundation/useRequest.ts'
import { copyMarkdownToClipboard } from '../../markdown/copyMarkdown.ts'
import { RuntimeValuesDialog } from './RuntimeValuesDialog.tsx'
import type { RuntimeFormResult } from './RuntimeValuesForm.tsx'
import { typedNames } from './runtimeFields.ts'
import type { TypedValues, ValuesOwner } from './valuesOwner.ts'

/** Gives the text as it is now; null leaves nothing to copy. */
type ReadText = () => Promise<ResolvedText | null>

interface PendingRuntimeCopy extends ResolvedText {
  template: RuntimeTemplate
  read: ReadText
  /** Ends the request: whether its text was copied. */
  settle: (copied: boolean) => void
}

/**
 * Copies texts of one owner, once the person has filled in what they ask for. `readAll` gives the whole,
 * for values that come back after the next start.
 */
export function useRuntimeCopy(
  owner: ValuesOwner,
  readAll: ReadText,
  charLimit: number | null = null,
) {
  const [pending, setPending] = useState<PendingRuntimeCopy | null>(null)
  const { shown, round } = useLastShown(pending)
  const { copied, showCopied } = useCopied()
  const { run, running, problem } = useRequest()

  async function copy(read: ReadText) {
    // A second one, read late, would take the place of the values that are being filled in.
    if (running) return
    await run(async () => {
      const resolved = await read()
      if (resolved && (await copyResolved(resolved, read))) showCopied()
    })
  }
  // Whoever had chosen some blocks gets the same ones, also once the prompt was closed.
  useOpener<TypedValues<{ read: ReadText }>>(owner.key, ({ read = readAll, fields }) => {
    const readAgain = async () => {
      const resolved = await read()
      return resolved && askingForOldNames(resolved, typedNames(fields))
    }
    void copy(readAgain).then(keepOffering)
  })

  /** False when the person doesn't fill it in. */
  async function copyResolved(resolved: ResolvedText, read: ReadText) {
    const { text, template } = resolved.preview ?? resolved
    if (!template) {
      await copyMarkdownToClipboard(text)
      return true
    }
    return new Promise<boolean>((settle) => setPending({ ...resolved, template, read, settle }))
  }

  function close(copied: boolean) {
    pending?.settle(copied)
    setPending(null)
  }

  async function copyFilled({ text, entries }: RuntimeFormResult) {
    await copyMarkdownToClipboard(text)
    // The copy counts, remembered or not.
    apiClient.rememberedValues.remember(entries).catch(() => {})
  }

  return {
    copy,
    copied,
    problem,
    /** For the host to place among its views. */
    runtimeDialog: shown && (
      <RuntimeValuesDialog
        round={round}
        open={pending !== null}
        then="copy"
        owner={{ ...owner, how: { read: shown.read } }}
        runtime={shown.runtime}
        template={shown.template}
        charLimit={charLimit}
        onCopy={copyFilled}
        onClose={(filled) => close(filled !== null)}
      />
    ),
  }
}
