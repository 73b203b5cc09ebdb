import type { AppFilters } from '../../foundation/state/appFilters.ts'
import type { ScreenId } from '../../foundation/state/screens.ts'

/**
 * What a click on a filter in the sidebar does: `change` sets it, or takes it back where `isOn` is
 * false. `picked` is what it stands for by itself.
 */
export type PickFilter = (change: () => void, picked: Partial<AppFilters>, isOn?: boolean) => void

const SCREENS_THAT_USE_THE_FOLDER: readonly ScreenId[] = ['blocks', 'prompts', 'canvas', 'explorer']

/** Where to show a folder or tag that was picked on a screen; null: this screen shows it itself. */
export function screenAfterFolderPick(screen: ScreenId): ScreenId | null {
  return SCREENS_THAT_USE_THE_FOLDER.includes(screen) ? null : 'explorer'
}

/** The same for hearts and stars, which the archive has too. */
export function screenAfterMarkPick(screen: ScreenId): ScreenId | null {
  return screen === 'archive' ? null : screenAfterFolderPick(screen)
}
