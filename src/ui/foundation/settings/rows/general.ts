import type { SettingDef } from './settingDef.ts'

export const GENERAL_ROWS = [
  {
    id: 'theme',
    label: 'Theme',
    description: 'Light, dark, or follow your computer.',
    synonyms: ['dark mode', 'light mode', 'appearance', 'colors', 'night'],
  },
  {
    id: 'spellcheck',
    label: 'Spellcheck',
    description: 'Underline misspelled words while you type, with suggestions on right-click.',
    synonyms: ['dictionary', 'spelling', 'typos'],
  },
  {
    id: 'keyboard-shortcuts',
    label: 'Keyboard shortcuts',
    description: 'See the shortcuts for common actions and change any of them.',
    synonyms: ['hotkeys', 'keys', 'keybindings'],
  },
  {
    id: 'updates',
    label: 'Updates',
    description: 'Which version is the latest, and whether one is downloading or ready to install.',
    synonyms: [
      'update',
      'upgrade',
      'new version',
      'check for updates',
      'download update',
      'install',
    ],
  },
  {
    id: 'auto-install-updates',
    label: 'Install updates automatically',
    description:
      'Download new versions by themselves and install them when you close Brindlewick. Off: you’re told when one is available, and it downloads only when you choose.',
    synonyms: ['auto update', 'automatic updates', 'turn off updates', 'stop updates'],
  },
  {
    id: 'about',
    label: 'About Brindlewick',
    description:
      'Which version of Brindlewick this is, and who made the local model and the program it runs on.',
    synonyms: [
      'version',
      'release',
      'build',
      'local model',
      'llama.cpp',
      'license',
      'credits',
      'Qwen',
    ],
  },
  {
    id: 'support',
    label: 'Get help from support',
    description:
      'Save a diagnostics file and email it to support. It never includes the names or text of your prompts, blocks, variables or chats, or your keys and passwords.',
    synonyms: [
      'diagnostics',
      'support',
      'help',
      'problem',
      'bug',
      'report a problem',
      'logs',
      'contact',
      'email',
    ],
  },
] as const satisfies readonly SettingDef[]
