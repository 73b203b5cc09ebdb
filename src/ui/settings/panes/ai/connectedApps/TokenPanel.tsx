/*
 * Loads a token once through token.get and shows it in a read-only field, with buttons to reveal,
 * copy and replace it. Replacing goes through a question dialog, and useRequest supplies its busy
 * state and failure text. A regenerated token is kept in local state and takes the place of the
 * loaded one, so no second load is needed. Copying hands over the full token even while the field
 * shows dots.
 */
import { Copy, Eye, EyeOff, RefreshCw } from 'lucide-react'
import { useEffect, useId, useState } from 'react'
import { IconButton } from '../../../../foundation/controls/IconButton.tsx'
import { Input } from '../../../../foundation/controls/Input.tsx'
import { Label } from '../../../../foundation/controls/Label.tsx'
import { QuestionDialog } from '../../../../foundation/controls/QuestionDialog.tsx'
import { useAnswer } from '../../../../foundation/useAnswer.ts'
import { useCopied } from '../../../../foundation/useCopied.ts'
import { useRequest } from '../../../../foundation/useRequest.ts'

const DONE_MS = 4000
const SHOWN_END = 8

interface TokenPanelProps {
  caption: string
  token: { get: () => Promise<{ token: string }>; regenerate: () => Promise<{ token: string }> }
  /** Names the button that makes a new one, and its question. */
  label: string
  /** What a new one breaks. */
  text: string
  done: string
}

/** Shows a secret as little as it can: masked, until the person asks for it. */
export function TokenPanel({ caption, token, label, text, done }: TokenPanelProps) {
  const id = useId()
  const { answer } = useAnswer(token.get, [])
  const [renewed, setRenewed] = useState('')
  // The regenerated token wins over the loaded one. Before either exists this is '', which
  // disables the show and copy buttons.
  const value = renewed || answer?.token || ''
  const [isShown, setShown] = useState(false)
  const { copied, copyText } = useCopied('')
  const [isAsking, setAsking] = useState(false)
  const { run, running, problem, setProblem } = useRequest('Could not regenerate the token.')
  const [isDone, setDone] = useState(false)
  // Takes the done sentence away after 4 seconds. The cleanup stops the timer when the panel
  // unmounts first.
  useEffect(() => {
    if (!isDone) return
    const timer = setTimeout(() => setDone(false), DONE_MS)
    return () => clearTimeout(timer)
  }, [isDone])

  async function regenerate() {
    // Awaited before the rest: if the request throws, the old token stays in the field and the
    // dialog stays open to show the problem. On success the new token starts out masked.
    setRenewed((await token.regenerate()).token)
    setShown(false)
    setAsking(false)
    setDone(true)
  }

  return (
    <div className="mt-2.5">
      <Label htmlFor={id}>{caption}</Label>
      <div className="mt-1.5 flex items-center gap-1">
        <Input
          id={id}
          readOnly
          value={isShown ? value : maskedToken(value)}
          onClick={(event) => event.currentTarget.select()}
          onCopy={(event) => {
            // With the token shown, the browser's own copy already yields the right text.
            if (isShown) return
            event.preventDefault() // the dots would let no app in
            void copyText(value)
          }}
          className="mr-1 h-8 max-w-85 font-mono"
        />
        <IconButton
          label={isShown ? 'Hide token' : 'Show token'}
          disabled={!value}
          onClick={() => setShown(!isShown)}
        >
          {isShown ? <EyeOff aria-hidden /> : <Eye aria-hidden />}
        </IconButton>
        <IconButton label="Copy token" disabled={!value} onClick={() => copyText(value)}>
          <Copy aria-hidden />
        </IconButton>
        <IconButton
          label={label}
          onClick={() => {
            // Clears an earlier failure, so the dialog doesn't open with it.
            setProblem('')
            setAsking(true)
          }}
        >
          <RefreshCw aria-hidden />
        </IconButton>
      </div>
      <p role="status" className="text-caption text-text-2 not-empty:mt-1.5">
        {copied ? 'Full token copied to clipboard.' : isDone && done}
      </p>
      <QuestionDialog
        open={isAsking}
        title={`${label}?`}
        onCancel={() => running || setAsking(false)}
        confirmLabel={running ? 'Regenerating…' : 'Regenerate'}
        onConfirm={() => run(regenerate)}
        busy={running}
        problem={problem}
      >
        {text}
      </QuestionDialog>
    </div>
  )
}

/** Its end is enough to tell one from another. */
function maskedToken(token: string): string {
  // A 40-character token becomes twelve dots and its last 8 characters, 20 in all, so the field
  // doesn't tell the real length.
  return token.length > SHOWN_END ? '•'.repeat(12) + token.slice(-SHOWN_END) : token
}
