import type { SettingDef } from './settingDef.ts'

export const PRIVACY_ROWS = [
  {
    id: 'app-lock',
    label: 'App Lock',
    description: 'Lock Brindlewick with a password when you’re away from your computer.',
    help: 'App Lock puts a password on Brindlewick’s window, so someone who sits down at your unlocked computer can’t open your library. Your library is encrypted on this computer whether it’s on or off.',
    synonyms: ['password', 'lock', 'auto-lock', 'pin'],
  },
  {
    id: 'remember-values',
    label: 'Remember values on this computer',
    description:
      'Keep the last five values you type for each variable that asks each time, on this computer only. Turning this off forgets them right away.',
    help: 'A variable can ask for its value each time you copy or run a prompt. With this on, it offers the values you typed recently, so you can pick one instead of typing it again.',
    synonyms: ['history', 'variables', 'privacy', 'forget'],
  },
  {
    id: 'protection',
    label: 'What’s protected',
    description: 'How Brindlewick keeps your library safe on this computer.',
    synonyms: ['encryption', 'security', 'safe', 'network'],
  },
] as const satisfies readonly SettingDef[]
