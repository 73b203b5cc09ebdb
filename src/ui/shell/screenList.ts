import { Archive, Boxes, FolderTree, House } from 'lucide-react'
import type { Screen } from '../foundation/state/screens.ts'

/** Every screen, in the order in which the sidebar links to them. */
export const SCREENS: readonly Screen[] = [
  {
    id: 'home',
    title: 'Home',
    icon: House,
    place: 'top',
    shortcut: 'goHome',
    feature: 'home',
    load: async () => (await import('../home/HomeScreen.tsx')).HomeScreen,
  },
  {
    id: 'blocks',
    title: 'Blocks',
    icon: Boxes,
    place: 'top',
    shortcut: 'goBlocks',
    load: async () => (await import('../blocks/BlocksScreen.tsx')).BlocksScreen,
  },
  {
    id: 'explorer',
    title: 'Explorer',
    icon: FolderTree,
    place: 'top',
    shortcut: 'goExplorer',
    load: async () => (await import('../explorer/ExplorerScreen.tsx')).ExplorerScreen,
  },
  {
    id: 'archive',
    title: 'Archive',
    icon: Archive,
    place: 'bottom',
    shortcut: 'goArchive',
    load: async () => (await import('../archive/ArchiveScreen.tsx')).ArchiveScreen,
  },
]
