import {
  Archive,
  Boxes,
  CircleQuestionMark,
  FileText,
  FolderTree,
  House,
  LayoutPanelLeft,
  MessageSquare,
  Settings,
  Variable,
} from 'lucide-react'
import type { Screen } from '../foundation/state/screens.ts'

/** In the order in which the sidebar links to them. */
const ROWS = [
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
    id: 'chat',
    title: 'Chat & Browse',
    icon: MessageSquare,
    place: 'top',
    shortcut: 'goChat',
    feature: 'chat',
    // Replies arrive and web pages stay while the person works elsewhere.
    staysMounted: true,
    load: async () => (await import('../chat/ChatScreen.tsx')).ChatScreen,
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
  {
    id: 'settings',
    title: 'Settings',
    icon: Settings,
    place: 'bottom',
    shortcut: 'goSettings',
    load: async () => (await import('../settings/SettingsScreen.tsx')).SettingsScreen,
  },
  {
    id: 'help',
    title: 'Help',
    icon: CircleQuestionMark,
    place: 'bottom',
    shortcut: 'goHelp',
    load: async () => (await import('../help/HelpScreen.tsx')).HelpScreen,
  },
] as const satisfies readonly Screen[]

/** Every screen. */
export const SCREENS: readonly Screen[] = ROWS

export type ScreenShortcut = Extract<(typeof ROWS)[number], { shortcut: string }>['shortcut']
