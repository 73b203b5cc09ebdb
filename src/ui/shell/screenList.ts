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
import { HomeScreen } from '../home/HomeScreen.tsx'

/** In the order in which the sidebar links to them. */
const ROWS = [
  {
    id: 'home',
    title: 'Home',
    icon: House,
    place: 'top',
    shortcut: 'goHome',
    feature: 'home',
    // Comes with the frame: it is the first that most people see.
    load: async () => HomeScreen,
  },
  {
    id: 'blocks',
    title: 'Blocks',
    icon: Boxes,
    place: 'top',
    shortcut: 'goBlocks',
    load: async () => (await import('./laterScreens.ts')).BlocksScreen,
  },
  {
    id: 'canvas',
    title: 'Build',
    icon: LayoutPanelLeft,
    place: 'top',
    shortcut: 'goCanvas',
    load: async () => (await import('./laterScreens.ts')).BuildScreen,
  },
  {
    id: 'prompts',
    title: 'Prompts',
    icon: FileText,
    place: 'top',
    shortcut: 'goPrompts',
    load: async () => (await import('./laterScreens.ts')).PromptsScreen,
  },
  {
    id: 'explorer',
    title: 'Explorer',
    icon: FolderTree,
    place: 'top',
    shortcut: 'goExplorer',
    load: async () => (await import('./laterScreens.ts')).ExplorerScreen,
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
    load: async () => (await import('./laterScreens.ts')).ChatScreen,
  },
  {
    id: 'document',
    title: 'Document',
    icon: FileText,
    partOf: 'prompts',
    load: async () => (await import('./laterScreens.ts')).DocumentScreen,
  },
  {
    id: 'variables',
    title: 'Variables',
    icon: Variable,
    place: 'bottom',
    shortcut: 'goVariables',
    feature: 'variables',
    load: async () => (await import('./laterScreens.ts')).VariablesScreen,
  },
  {
    id: 'archive',
    title: 'Archive',
    icon: Archive,
    place: 'bottom',
    shortcut: 'goArchive',
    load: async () => (await import('./laterScreens.ts')).ArchiveScreen,
  },
  {
    id: 'settings',
    title: 'Settings',
    icon: Settings,
    place: 'bottom',
    shortcut: 'goSettings',
    load: async () => (await import('./laterScreens.ts')).SettingsScreen,
  },
  {
    id: 'help',
    title: 'Help',
    icon: CircleQuestionMark,
    place: 'bottom',
    shortcut: 'goHelp',
    load: async () => (await import('./laterScreens.ts')).HelpScreen,
  },
] as const satisfies readonly Screen[]

/** Every screen. */
export const SCREENS: readonly Screen[] = ROWS

export type ScreenShortcut = Extract<(typeof ROWS)[number], { shortcut: string }>['shortcut']
