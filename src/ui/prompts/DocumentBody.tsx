/*
 * Shows a Markdown document in a pane, with buttons to copy it and to download it. The pane
 * displays the text that came with the listed prompt, but copying and downloading first read the
 * finished text by the prompt's id. Both actions go through one request helper, whose problem is
 * shown above the buttons. An unreadable document gets a notice in place of its text, and neither
 * action runs for it.
 */
import { Download } from 'lucide-react'
import { useMarkdownDocumentActions } from '../editors/useMarkdownDocumentActions.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { CopyLabel } from '../foundation/controls/CopyLabel.tsx'
import { FieldError } from '../foundation/controls/FieldError.tsx'
import { useScreenHandle } from '../foundation/state/useScreen.ts'
import { useFeature } from '../foundation/state/useSettings.tsx'
import { useRequest } from '../foundation/useRequest.ts'
import { ExpectedOutputSection } from '../items/expectedOutputs/ExpectedOutputSection.tsx'
import { ItemView } from '../items/form/ItemView.tsx'
import { readFinished } from '../items/text/finishedEntry.ts'
import { TextStats } from '../items/text/TextStats.tsx'
import { MarkdownDocumentView } from '../markdown/MarkdownDocumentView.tsx'
import type { PromptViewProps } from './PromptBody.tsx'
import { PromptHeader } from './PromptHeader.tsx'
import { UnreadText } from './UnreadText.tsx'

/** A Markdown document, to read and to take along. */
export function DocumentBody({ prompt, onEdit, onClose }: PromptViewProps) {
  // Without this feature the header is given no edit action, so the document can only be read
  // here.
  const hasEditor = useFeature('markdownEditor')
  const { copied, copy, download } = useMarkdownDocumentActions()
  const { run, problem } = useRequest()
  // A missing text counts as empty, and one of only whitespace is also shown as an empty document.
  const text = prompt.staticText ?? ''
  // Builds a click handler around what is to be done with the text. The check for an unreadable
  // prompt is needed here as well as on the disabled buttons, because copyText is also handed to
  // the screen handle.
  const take = (use: (text: string) => unknown) => () =>
    prompt.unreadable ||
    run(async () => {
      // This text shadows the displayed one on purpose of scope: what is copied or downloaded is
      // the result of this read, not prompt.staticText.
      const { text } = await readFinished({ kind: 'prompt', id: prompt.id })
      await use(text)
    })
  const copyText = take(copy)
  useScreenHandle({ cancelEdit: onClose, copyCurrent: copyText })

  return (
    <div className="flex h-full flex-col">
      <ItemView
        header={
          <PromptHeader
            prompt={prompt}
            text={text}
            edit={
              hasEditor ? { label: 'Edit document', hint: 'Edit', onSelect: onEdit } : undefined
            }
            onClose={onClose}
          />
        }
      >
        {prompt.unreadable ? (
          <UnreadText what="document" />
        ) : (
          <>
            <div className="rounded-card border bg-chrome p-3.5">
              {text.trim() === '' ? (
                <p className="text-text-3">This document is empty.</p>
              ) : (
                <MarkdownDocumentView text={text} />
              )}
            </div>
            <TextStats text={text} />
          </>
        )}
      </ItemView>
      <ExpectedOutputSection entityType="prompt" item={prompt} />
      <div className="flex shrink-0 flex-wrap gap-2 border-t px-4 py-2">
        <FieldError className="basis-full">{problem}</FieldError>
        <Button disabled={prompt.unreadable} onClick={copyText} className="flex-1">
          <CopyLabel copied={copied}>Copy to Clipboard</CopyLabel>
        </Button>
        <Button
          variant="outline"
          title="Download .md"
          disabled={prompt.unreadable}
          onClick={take((text) => download(text, prompt.name))}
        >
          <Download aria-hidden />
          <span className="@max-[340px]/pane:sr-only">Download .md</span>
        </Button>
      </div>
    </div>
  )
}
