import type { SettingDef } from './settingDef.ts'

export const LIBRARIES_ROWS = [
  {
    id: 'profile-name',
    label: 'Your name',
    description: 'Your teammates see this on your edits in team libraries.',
    synonyms: ['profile', 'display name', 'author'],
  },
  {
    id: 'profile-device',
    label: 'This computer’s name',
    description: 'Shown next to this computer’s approval code, to you and your teammates.',
    synonyms: ['profile', 'computer name', 'device name'],
  },
] as const satisfies readonly SettingDef[]
