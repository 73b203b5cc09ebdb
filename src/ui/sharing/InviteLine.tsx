import { apiClient } from '../foundation/api/apiClient.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { FieldError } from '../foundation/controls/FieldError.tsx'
import { Textarea } from '../foundation/controls/Textarea.tsx'
import { useAnswer } from '../foundation/useAnswer.ts'
import { CopyButton } from './CopyButton.tsx'

interface InviteLineProps {
  libraryId: string
  /** Copying it is the next step. */
  filled?: boolean
}

/** What somebody pastes who is to join a library. */
export function InviteLine({ libraryId, filled = false }: InviteLineProps) {
  const { answer, problem, reload } = useAnswer(
    () => apiClient.libraries.invite(libraryId),
    [libraryId],
  )
  if (problem) {
    return (
      <div className="flex items-center gap-3">
        <FieldError>{problem}</FieldError>
        <Button variant="outline" size="row" onClick={reload}>
          Try again
        </Button>
      </div>
    )
  }
  return (
    <div className="flex items-center gap-2">
      <Textarea
        readOnly
        rows={2}
        aria-label="Invite"
        data-invite-line
        value={answer?.invite ?? ''}
        onFocus={(event) => event.currentTarget.select()}
        onClick={(event) => event.currentTarget.select()}
        className="field-sizing-content min-h-0 resize-none text-caption text-text-2"
      />
      <CopyButton text={answer?.invite ?? ''} filled={filled} />
    </div>
  )
}
