/** The library in the guides' pictures: that of Mara, who answers customers of a bike shop. */
import type { Block, Folder, Variable } from '../../../src/shared/items.ts'
import type { VariableInput } from '../../../src/shared/schemas/variables.ts'
import type { AppSettings } from '../../../src/shared/settings/defaults.ts'
import type { BackEnd } from '../../../tests/support/backEnd.ts'

/**
 * PROMPTS names its folders by these words, so a folder renamed here has to be renamed there too.
 */
const FOLDERS = ['Customers', 'Shop texts', 'Workshop']

/**
 * Each `{{name}}` in BLOCKS has its variable here. takePictures.ts finds `customer name` and
 * `tone` by their names, and the value of `tone` is the first of its choices.
 */
const VARIABLES: VariableInput[] = [
  { name: 'company', value: 'Harbour Bikes' },
  { name: 'customer name', value: '', runtime: true },
  { name: 'message', value: '', runtime: true },
  { name: 'opening hours', value: 'Tuesday to Saturday, 10 to 6' },
  { name: 'signature', value: 'Mara from Harbour Bikes' },
  {
    name: 'tone',
    value: 'Write as to a neighbour: plain and kind.',
    ...{ runtime: true, hasDefault: true, hasChoices: true },
    choiceLabels: ['Friendly', 'Formal', 'Brief'],
    choices: [
      'Write as to a neighbour: plain and kind.',
      'Write formally, without contractions.',
      'At most three sentences.',
    ],
  },
]

/**
 * Name, type and content. PROMPTS refers to these by position, so a block put in between shifts
 * the ones after it; new ones go to the end.
 */
const BLOCKS = [
  ['Customer support agent', 'Role', 'You answer customers of {{company}}. You know bikes well.'],
  ['Refund policy', 'Context', 'Refunds: within 30 days, unused, in the original box.'],
  ['Opening hours', 'Context', 'The shop is open {{opening hours}}.'],
  [
    'Answer a customer message',
    'Task',
    'Answer this message from {{customer name}}. Say first what will happen, then why.\n\n{{message}}',
  ],
  ['Email under 120 words', 'Format', 'Write an email of at most 120 words, signed {{signature}}.'],
  ['House style', 'Constraints', '{{tone}} No exclamation marks.'],
  ['Product text', 'Task', 'Describe the bike below for somebody who rides to work.'],
  ['Read twice', 'Constraints', 'Read everything twice before you answer.'],
] as const

/**
 * Name, folder and positions in BLOCKS: `[6, 5]` is "Product text" followed by "House style".
 * takePictures.ts opens "Reply to a customer" by its name.
 */
const PROMPTS = [
  ['Reply to a customer', 'Customers', [0, 1, 3, 4, 5]],
  ['Answer a question about repairs', 'Workshop', [0, 2, 3]],
  ['Text for a new bike', 'Shop texts', [6, 5]],
] as const

/** As others see them. */
export function nameOwner({ request }: BackEnd, displayName: string) {
  const names = { displayName, deviceName: `${displayName}’s laptop` }
  return request('renderer', 'PATCH', '/profile', names)
}

/**
 * Prompts come last, as they need the ids that the back end gave to the folders and blocks.
 * Everything is added one by one, which keeps `blocks` in the order of BLOCKS.
 */
export async function fillLibrary({ request }: BackEnd) {
  async function add<Item>(path: string, item: object): Promise<Item> {
    const { status, body } = await request<Item>('renderer', 'POST', path, item)
    // A refused item ends the run here, with its path and the answer, rather than leaving a gap in
    // the pictures.
    if (status >= 400) throw new Error(`${path}: ${JSON.stringify(body)}`)
    return body
  }
  const folders = new Map<string, string>()
  for (const name of FOLDERS) {
    folders.set(name, (await add<Folder>('/folders', { name, parentId: null })).id)
  }
  for (const variable of VARIABLES) await add<Variable>('/variables', variable)
  const blocks: string[] = []
  for (const [name, type, content] of BLOCKS) {
    const tags = type === 'Role' ? ['customers'] : []
    blocks.push((await add<Block>('/blocks', { name, type, content, tags })).id)
  }
  for (const [name, folder, parts] of PROMPTS) {
    // For the first prompt, positions 0, 1, 3, 4 and 5 become the ids of those five blocks, in
    // that order. It is also the one that gets the stars; for the others the condition is false,
    // and spreading false adds nothing.
    await add('/prompts', {
      ...{ name, description: '', tags: ['email'], saveMode: 'dynamic' },
      folderId: folders.get(folder),
      blockRefs: parts.map((part) => ({
        ...{ blockId: blocks[part], includeName: false, includeType: true },
      })),
      ...(name === PROMPTS[0][0] && { favorite: true, rating: 5 }),
    })
  }
}

/**
 * Gives a library something to show without fillLibrary, whose own prompts don't include the
 * "Reply to a message" that firstPrompt opens.
 */
export async function addStarterPack({ request }: BackEnd) {
  await request('renderer', 'POST', '/packs/starter/add')
}

/** A model that answers at this address. */
export async function connectModel({ request }: BackEnd, baseUrl: string) {
  await request('renderer', 'PUT', '/ai/keys/openai-compatible', { baseUrl })
  // The settings are read first because the change below sends `ai` as a whole: the spreads carry
  // over its other values and the models of other providers.
  const { body } = await request<AppSettings>('renderer', 'GET', '/settings')
  const models = { ...body.ai.models, 'openai-compatible': 'bike-shop-model' }
  const defaultProvider = 'openai-compatible'
  await request('renderer', 'PATCH', '/settings', { ai: { ...body.ai, models, defaultProvider } })
}
