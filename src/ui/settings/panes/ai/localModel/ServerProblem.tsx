/*
 * Shows a failure message and, where there are details, a button that unfolds them in a scrolling
 * box with a copy button below. Whether the box is open is local state that starts closed. The
 * texts come from the caller on each render, so new details appear at once in a box that is
 * already open.
 */
import { ChevronDown, ChevronRight } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../../../../foundation/controls/Button.tsx'
import { CopyLabel } from '../../../../foundation/controls/CopyLabel.tsx'
import { useCopied } from '../../../../foundation/useCopied.ts'

/** Why the model's server doesn't start, with what it wrote last. */
export function ServerProblem({
  message,
  details,
}: {
  message: string
  /**
   * Undefined or an empty string hides both the toggle and the box, even while isOpen is true.
   */
  details: string | undefined
}) {
  const [isOpen, setOpen] = useState(false)
  const { copied, copyText } = useCopied()
  const Chevron = isOpen ? ChevronDown : ChevronRight
  return (
    <div className="mt-2">
      <p role="status" className="text-danger">
        {message}
      </p>
      {details && (
        <Button
          variant="ghost"
          size="row"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
          className="mt-1 -ml-2"
        >
          <Chevron aria-hidden />
          Details
        </Button>
      )}
      {details && isOpen && (
        <>
          <pre className="my-1.5 max-h-48 overflow-y-auto rounded-row bg-press p-2 font-mono text-caption whitespace-pre-wrap select-text wrap-anywhere">
            {details}
          </pre>
          <Button variant="outline" size="row" onClick={() => copyText(details)}>
            <CopyLabel copied={copied}>Copy details</CopyLabel>
          </Button>
        </>
      )}
    </div>
  )
}
