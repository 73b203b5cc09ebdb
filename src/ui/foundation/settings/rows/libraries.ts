import type { SettingDef } from './settingDef.ts'

export const LIBRARIES_ROWS = [
  {
    id: 'profile-name',
    label: 'Your name',
    description:
      'Team libraries that you join from now on show it on your edits. Those you are in keep the name that their owner approved.',
    synonyms: ['profile', 'display name', 'author'],
  },
  {
    id: 'profile-device',
    label: 'This computer’s name',
    description: 'Shown next to this computer’s approval code, to you and your teammates.',
    synonyms: ['profile', 'computer name', 'device name'],
  },
  {
    id: 'libraries',
    label: 'Libraries',
    description:
      'Share blocks and prompts with your team, or use your personal library on your other computers. Each library syncs through a cloud folder you already have.',
    help: 'A library is a set of blocks, prompts, folders and variables. Everyone has a personal library that is theirs alone. A team library is shared with the people you invite.',
    synonyms: ['share', 'team', 'sync', 'second pc', 'another computer', 'join', 'invite'],
  },
  {
    id: 'recovery-kit',
    label: 'Recovery kit',
    description: 'Gets you back in if you lose every computer you use Brindlewick on.',
    help: 'A spare copy of your keys: one file and a code, which you save once and keep somewhere safe. You only need it if you lose every computer you use Brindlewick on, or forget your App Lock password.',
    synonyms: ['lost pc', 'lost computer', 'new pc', 'restore kit'],
  },
  {
    id: 'kit-stolen',
    label: 'My kit was stolen',
    description: 'Shut the old recovery kit out of your libraries and save a new one.',
    synonyms: ['kit lost', 'replace kit', 'stolen'],
    advanced: true,
  },
] as const satisfies readonly SettingDef[]
