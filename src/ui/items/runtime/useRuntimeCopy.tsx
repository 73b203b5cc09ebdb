import { type ReactElement, useState } from 'react'
import type { ResolvedText, RuntimeTemplate } from '../../../shared/text/variables.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { useOpener } from '../../foundation/state/droppedText.ts'
import type { ScreenTarget } from '../../foundation/state/screens.ts'
import { useLastShown } from '../../foundation/useLastShown.ts'
import { copyMarkdownToClipboard } from '../../markdown/copyMarkdown.ts'
import { RuntimeValuesDialog } from './RuntimeValuesDialog.tsx'
import type { RuntimeFormResult } from './RuntimeValuesForm.tsx'
import { VALUES_KEY } from './useReturningValues.ts'

interface PendingRuntimeCopy extends ResolvedText {
  template: RuntimeTemplate
  charLimit: number | null
  again: () => void
  /** Ends the request: whether its text was copied. */
  settle: (copied: boolean) => void
}

interface RuntimeCopy {
  /**
   * Copies a text, once the person has filled in what it asks for; false when they don't. `again`
   * is for those who come back to it.
   */
  copyResolved: (
    resolved: ResolvedText,
    again: () => void,
    charLimit?: number | null,
  ) => Promise<boolean>
  /** For the host to place among its views. */
  runtimeDialog: ReactElement | null
}

/** `item` is whose text it copies, and `copy` does it: what was typed for one that is closed leads back to it. */
export function useRuntimeCopy(item?: ScreenTarget, copy?: () => void): RuntimeCopy {
  const [pending, setPending] = useState<PendingRuntimeCopy | null>(null)
  const { shown, round } = useLastShown(pending)
  const opener = `${VALUES_KEY} of ${JSON.stringify(item)}`
  useOpener(opener, () => (shown?.again ?? copy)?.())

  async function copyResolved(
    resolved: ResolvedText,
    again: () => void,
    charLimit: number | null = null,
  ) {
    const { text, template } = resolved.preview ?? resolved
    if (!template) {
      await copyMarkdownToClipboard(text)
      return true
    }
    pending?.settle(false)
    return new Promise<boolean>((settle) =>
      setPending({ ...resolved, template, charLimit, again, settle }),
    )
  }

  function close(copied: boolean) {
    pending?.settle(copied)
    setPending(null)
  }

  async function copyFilled({ text, entries }: RuntimeFormResult) {
    await copyMarkdownToClipboard(text)
    // The copy counts, remembered or not.
    apiClient.rememberedValues.remember(entries).catch(() => {})
    close(true)
  }

  return {
    copyResolved,
    runtimeDialog: shown && (
      <RuntimeValuesDialog
        round={round}
        open={pending !== null}
        then="copy"
        again={shown.again}
        place={{ target: item, opener }}
        runtime={shown.runtime}
        template={shown.template}
        charLimit={shown.charLimit}
        onCopy={copyFilled}
        onCancel={() => close(false)}
      />
    ),
  }
}
