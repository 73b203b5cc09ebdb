import type { SettingDef } from './settingDef.ts'

export const BACKUP_ROWS = [
  {
    id: 'backup',
    label: 'Automatic backups',
    description:
      'Brindlewick saves a copy of your libraries to a folder you choose. Only you can open it.',
    synonyms: ['backup', 'back up', 'restore', 'copy', 'safe'],
  },
  {
    id: 'export',
    label: 'Export everything',
    description:
      'Save all your folders, blocks, prompts, variables and settings to one file you can import elsewhere.',
    synonyms: ['export', 'download', 'move', 'bundle', 'another computer'],
  },
  {
    id: 'import',
    label: 'Import from a file',
    description: 'Add what’s in an exported file to what you already have.',
    synonyms: ['import', 'merge', 'upload', 'bundle', 'load'],
  },
  {
    id: 'block-packs',
    label: 'Block packs',
    description:
      'Ready-made blocks and prompts to add to your library. Adding a pack again only adds what’s missing.',
    synonyms: [
      'starter pack',
      'templates',
      'examples',
      'finance',
      'legal',
      'marketing',
      'sales',
      'hr',
      'support',
      'customer support',
      'import',
      'pack',
      'download',
    ],
  },
  {
    id: 'import-replace',
    label: 'Replace everything from a file',
    description: 'Wipe this library and load an exported file in its place. This can’t be undone.',
    synonyms: ['restore', 'replace', 'wipe', 'reset'],
    advanced: true,
  },
] as const satisfies readonly SettingDef[]
