import { Archive, Boxes, FolderTree, House } from 'lucide-react'
import { ArchiveScreen } from '../archive/ArchiveScreen.tsx'
import { BlocksScreen } from '../blocks/BlocksScreen.tsx'
import { ExplorerScreen } from '../explorer/ExplorerScreen.tsx'
import type { Screen } from '../foundation/state/screens.ts'
import { HomeScreen } from '../home/HomeScreen.tsx'

/** Every screen, in the order in which the sidebar links to them. */
export const SCREENS: readonly Screen[] = [
  { id: 'home', title: 'Home', icon: House, place: 'top', component: HomeScreen },
  { id: 'blocks', title: 'Blocks', icon: Boxes, place: 'top', component: BlocksScreen },
  { id: 'explorer', title: 'Explorer', icon: FolderTree, place: 'top', component: ExplorerScreen },
  { id: 'archive', title: 'Archive', icon: Archive, place: 'bottom', component: ArchiveScreen },
]
