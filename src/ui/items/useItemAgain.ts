import type { DroppedText } from '../foundation/state/droppedText.ts'
import type { OpenRequest } from '../foundation/state/screens.ts'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { useScreenGuard } from '../foundation/state/useScreen.ts'

/** For what was typed about an item: shows it again, in the place of the one that is open by then. */
export function useItemAgain(
  kind: 'block' | 'prompt',
  id: string,
  mode?: OpenRequest['mode'],
): Pick<DroppedText, 'guard' | 'reopen'> {
  const { openItem } = useNavigation()
  return { guard: useScreenGuard(), reopen: () => openItem(kind, id, mode) }
}
