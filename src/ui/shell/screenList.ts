import {
  Archive,
  Boxes,
  FileText,
  FolderTree,
  House,
  LayoutPanelLeft,
  Variable,
} from 'lucide-react'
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
    id: 'canvas',
    title: 'Build',
    icon: LayoutPanelLeft,
    place: 'top',
    shortcut: 'goCanvas',
    load: async () => (await import('../build/BuildScreen.tsx')).BuildScreen,
  },
  {
    id: 'prompts',
    title: 'Prompts',
    icon: FileText,
    place: 'top',
    shortcut: 'goPrompts',
    load: async () => (await import('../prompts/PromptsScreen.tsx')).PromptsScreen,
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
    id: 'document',
    title: 'Document',
    icon: FileText,
    partOf: 'prompts',
    load: async () => (await import('../document/DocumentScreen.tsx')).DocumentScreen,
  },
  {
    id: 'variables',
    title: 'Variables',
    icon: Variable,
    place: 'bottom',
    shortcut: 'goVariables',
    feature: 'variables',
    load: async () => (await import('../variables/VariablesScreen.tsx')).VariablesScreen,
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
