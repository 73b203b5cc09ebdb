import { Button } from '../../foundation/controls/Button.tsx'

/** In place of a form whose item is there, but without all that was to go with it. */
export function SavedInPart({ warning, onContinue }: { warning: string; onContinue: () => void }) {
  return (
    <div className="flex h-full flex-col items-center justify-center gap-4 px-5 text-center">
      <p>{warning}</p>
      <Button onClick={onContinue}>Continue</Button>
    </div>
  )
}
