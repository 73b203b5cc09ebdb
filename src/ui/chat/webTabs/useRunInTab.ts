import { useEffect, useState } from 'react'
import type { RunAction } from '../promptPanel/preview/useEntryRun.ts'
import type { WebTabs } from './useWebTabs.ts'

const STATUS_MS = 6000
const STATUS_TEXTS = {
  inserted: 'Added to the message box. Press Enter on the page to send it.',
  copied: "Copied. Click the site's message box and paste.",
  tooLong: "Copied, but not added: the prompt is too long for the site's message box.",
}

/** Puts prompts into the page of the web tab in front; null while that is the chat. */
export function useRunInTab({ active, pages }: WebTabs) {
  const [status, setStatus] = useState<{ tabId: string; text: string } | null>(null)
  useEffect(() => {
    if (!status) return
    const timer = setTimeout(() => setStatus(null), STATUS_MS)
    return () => clearTimeout(timer)
  }, [status])
  // It is about the page in front.
  if (status && status.tabId !== active?.id) setStatus(null)

  const tabId = active?.id
  const runInTab: RunAction | null = tabId
    ? {
        label: 'Run in this tab',
        hint: "Puts the prompt in this site's message box and copies it. You press send.",
        async run(text) {
          setStatus(null)
          const outcome = await pages.get(tabId)?.insertText(text)
          if (outcome) setStatus({ tabId, text: STATUS_TEXTS[outcome] })
        },
      }
    : null
  return { runInTab, status: status?.text ?? null }
}
