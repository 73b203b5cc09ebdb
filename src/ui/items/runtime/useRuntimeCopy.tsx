import { type ReactElement, useState } from 'react'
import type { ResolvedText, RuntimeTemplate } from '../../../shared/text/variables.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../../foundation/controls/Dialog.tsx'
import { useLastShown } from '../../foundation/useLastShown.ts'
import { copyMarkdownToClipboard } from '../../markdown/copyMarkdown.ts'
import { type RuntimeFormResult, RuntimeValuesForm } from './RuntimeValuesForm.tsx'

interface PendingRuntimeCopy extends ResolvedText {
  template: RuntimeTemplate
  /** Ends the request: whether its text was copied. */
  settle: (copied: boolean) => void
}

interface RuntimeCopy {
  /** Copies a text, once the person has filled in what it asks for; false when they don't. */
  copyResolved: (resolved: ResolvedText) => Promise<boolean>
  /** For the host to place among its views. */
  runtimeDialog: ReactElement | null
}

export function useRuntimeCopy(): RuntimeCopy {
  const [pending, setPending] = useState<PendingRuntimeCopy | null>(null)
  const { shown, round } = useLastShown(pending)

  async function copyResolved(resolved: ResolvedText) {
    const { text, template } = resolved
    if (!template) {
      await copyMarkdownToClipboard(text)
      return true
    }
    pending?.settle(false)
    return new Promise<boolean>((settle) => setPending({ ...resolved, template, settle }))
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
      <Dialog open={pending !== null} onOpenChange={() => close(false)}>
        <DialogContent>
          <DialogHeader>
            <DialogTitle>Fill in your values</DialogTitle>
            <DialogDescription>
              Type a value for each one, then copy. Press Enter to move to the next box.
            </DialogDescription>
          </DialogHeader>
          <RuntimeValuesForm
            key={round}
            runtime={shown.runtime}
            template={shown.template}
            onCopy={copyFilled}
            onCancel={() => close(false)}
          />
        </DialogContent>
      </Dialog>
    ),
  }
}
