/**
 * The screens that aren't there from the start. Built, they are one file: to ask for many small ones
 * takes longer than to read them.
 */

export { ArchiveScreen } from '../archive/ArchiveScreen.tsx'
export { BlocksScreen } from '../blocks/BlocksScreen.tsx'
export { BuildScreen } from '../build/BuildScreen.tsx'
export { ChatScreen } from '../chat/ChatScreen.tsx'
export { DocumentScreen } from '../document/DocumentScreen.tsx'
export { ExplorerScreen } from '../explorer/ExplorerScreen.tsx'
export { HelpScreen } from '../help/HelpScreen.tsx'
export { PromptsScreen } from '../prompts/PromptsScreen.tsx'
export { SettingsScreen } from '../settings/SettingsScreen.tsx'
export { VariablesScreen } from '../variables/VariablesScreen.tsx'
