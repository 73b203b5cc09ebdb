import { Button } from '../foundation/controls/Button.tsx'
import type { Updates } from './useUpdateState.ts'

interface UpdateActionButtonProps extends Updates {
  /** Lets the current screen settle its unsaved work before the application restarts. */
  guard?: (proceed: () => void) => void
}

/** The one step that fits the state of the update. */
export function UpdateActionButton({
  state: { status },
  check,
  download,
  install,
  guard = (proceed) => proceed(),
}: UpdateActionButtonProps) {
  switch (status) {
    case 'off':
      return null
    case 'ready':
      return (
        <Button size="sm" onClick={() => guard(install)}>
          Restart to update
        </Button>
      )
    case 'available':
      return (
        <Button size="sm" onClick={download}>
          Download update
        </Button>
      )
    default:
      return (
        <Button
          variant="outline"
          size="sm"
          busy={status === 'checking' || status === 'downloading'}
          onClick={check}
        >
          Check for updates
        </Button>
      )
  }
}
