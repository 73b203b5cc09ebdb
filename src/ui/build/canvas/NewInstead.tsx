import { flushSync } from 'react-dom'
import { Button } from '../../foundation/controls/Button.tsx'
import { nameInText } from '../../foundation/nameInText.ts'
import { useNavigation } from '../../foundation/state/useNavigation.tsx'
import { useScreenGuard } from '../../foundation/state/useScreen.ts'
import type { Build, BuildChange } from '../composition/build.ts'
import { undoCanvas } from '../composition/changes.ts'

interface NewInsteadProps {
  build: Build
  change: (change: BuildChange) => void
}

/** On the empty canvas of a saved item: whoever has cleared it for the next one would write over it. */
export function NewInstead({ build, change }: NewInsteadProps) {
  const { goToScreen } = useNavigation()
  const guardScreen = useScreenGuard()
  if (!build.activePrompt) return null

  function begin() {
    // To have cleared it is no change that anybody would miss.
    flushSync(() => change(undoCanvas))
    guardScreen(() => goToScreen('canvas', { create: build.buildKind }))
  }
  return (
    <>
      <p>Saving will change “{nameInText(build.activePrompt.name)}”.</p>
      <Button variant="outline" size="sm" onClick={begin}>
        Start a new one instead
      </Button>
    </>
  )
}
