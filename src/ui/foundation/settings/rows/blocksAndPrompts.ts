import type { SettingDef } from './settingDef.ts'

export const BLOCKS_AND_PROMPTS_ROWS = [
  {
    id: 'recent-days',
    label: 'Days in Recent',
    description: 'Items older than this many days never show as Recent.',
    synonyms: ['recent', 'history', 'last used'],
  },
  {
    id: 'include-name',
    label: "Include the block's name",
    description: 'New blocks in a prompt start with Include Name checked.',
    synonyms: ['block references', 'block name', 'include name', 'build'],
  },
  {
    id: 'include-type',
    label: "Include the block's type",
    description: 'New blocks in a prompt start with Include Type checked.',
    synonyms: ['block references', 'block type', 'include type', 'build'],
  },
  {
    id: 'include-step',
    label: 'Include the step number',
    description: 'New steps in a prompt set start with Include Step Number checked.',
    synonyms: ['prompt set', 'step number', 'include step number', 'build'],
  },
  {
    id: 'include-step-name',
    label: "Include the prompt's name",
    description: 'New steps in a prompt set start with Include Name checked.',
    synonyms: ['prompt set', 'step name', 'prompt name', 'include name', 'build'],
  },
  {
    id: 'header-marker',
    label: 'Block header marker',
    description:
      "Written on both sides of a block's type or name when you include it in a prompt. Use ###, ***, === or anything else without spaces.",
    help: 'A block’s name or type, when you include it, goes on its own line above the block’s text, such as ### Tone ###. These headers help the AI tell the parts of your prompt apart.',
    synonyms: [
      'block header',
      'heading',
      'hashtags',
      'hash marks',
      'asterisks',
      'separator',
      'delimiter',
      'section marker',
    ],
  },
  {
    id: 'blank-lines',
    label: 'Blank lines between blocks',
    description:
      'Empty lines before each block that has a header (its type or name), in the text you copy and in the preview. A block without a header goes straight under the block above it, so blocks stacked under one header read as one section.',
    synonyms: ['spacing', 'space between blocks', 'gap', 'line breaks', 'newlines', 'padding'],
  },
  {
    id: 'block-types',
    label: 'Block types',
    description: 'The types you can pick for a block. Add your own; the defaults stay.',
    help: 'A type says what part of a prompt a block is, such as Role, Context or Task. Types help you sort and filter your blocks, and a block’s type can be written into a prompt as its header.',
    synonyms: ['block labels'],
  },
  {
    id: 'prompt-categories',
    label: 'Prompt categories',
    description:
      'The categories you can pick for a prompt, Skill, prompt set or document. Add your own; the defaults stay.',
    help: 'A category is a label, such as System Prompt for one that sets up an AI or User Prompt for one you send it. It helps you sort and filter, and it never changes what an item is. Skill, Prompt set and Document are kinds, so they can’t be categories.',
    synonyms: ['category', 'prompt types', 'types', 'labels', 'kinds'],
  },
] as const satisfies readonly SettingDef[]
