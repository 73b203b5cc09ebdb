import type { SettingDef } from './settingDef.ts'

export const GENERAL_ROWS = [
  {
    id: 'theme',
    label: 'Theme',
    description: 'Light, dark, or follow your computer.',
    synonyms: ['dark mode', 'light mode', 'appearance', 'colors', 'night'],
  },
] as const satisfies readonly SettingDef[]
