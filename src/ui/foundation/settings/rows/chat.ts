import type { SettingDef } from './settingDef.ts'

export const CHAT_ROWS = [
  {
    id: 'chat-instruction',
    tab: 'chat',
    label: 'Chat instructions',
    description:
      'What every chat tells the AI before your first message, and how long replies can be. Edit, reset or preview them with the other AI instructions.',
    synonyms: ['system prompt', 'chat prompt', 'instructions', 'reply length', 'ai instructions'],
    requiresFeature: 'chat',
  },
  {
    id: 'chat-local-tools',
    tab: 'chat',
    label: 'Local model tools',
    description:
      'What the local model may do in your library when you ask it to, and whether it answers questions about Brindlewick from its guides. Cloud AI providers can use everything AI & connected apps allows. Either way, Chat asks you before it changes anything in your library.',
    help: 'Tools let the AI do things in your library when you ask in a chat, such as finding a prompt or saving a new block. Each switch is one kind of task.',
    synonyms: [
      'tools',
      'library tools',
      'local model',
      'create blocks',
      'delete',
      'permissions',
      'skills',
      'agent',
      'guides',
      'help',
    ],
    requiresFeature: 'chat',
  },
  {
    id: 'chat-delete-all',
    tab: 'chat',
    label: 'Delete all chats',
    description:
      'Deletes every chat on this computer. Your blocks, prompts and settings aren’t affected.',
    synonyms: ['clear chats', 'remove chats', 'conversations', 'history', 'erase'],
    requiresFeature: 'chat',
  },
  {
    id: 'web-bookmarks',
    tab: 'web-tabs',
    label: 'Bookmarks',
    description: 'The sites listed when you open a new web tab. Add, rename or remove them.',
    synonyms: [
      'web tabs',
      'browser',
      'favorites',
      'sites',
      'claude',
      'chatgpt',
      'gemini',
      'copilot',
    ],
    requiresFeature: 'webTabs',
  },
  {
    id: 'web-history',
    tab: 'web-tabs',
    label: 'Browsing history',
    description:
      'Keeps a list of the pages you open in web tabs, so you can go back to one from a new tab. Turning it off deletes the list.',
    synonyms: [
      'history',
      'visited',
      'pages',
      'recent sites',
      'web tabs',
      'browser',
      'retention',
      'days',
    ],
    requiresFeature: 'webTabs',
  },
  {
    id: 'web-clear-data',
    tab: 'web-tabs',
    label: 'Clear browsing data',
    description:
      'Signs you out of every site you opened in web tabs and deletes their cookies, saved data, cache and browsing history.',
    synonyms: ['sign out', 'log out', 'cookies', 'cache', 'web tabs', 'browser', 'history'],
    requiresFeature: 'webTabs',
  },
] as const satisfies readonly SettingDef[]
