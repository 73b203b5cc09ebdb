/** What the preview can show a request for, and the items to choose from. */
import { AI_INSTRUCTION_BLOCK_TYPES } from '../../../../../../shared/ai/instructions/ids.ts'
import {
  AI_PROVIDERS,
  type AiProviderId,
  configuredAiProviderChoices,
  LOCAL_AI_PROVIDER,
} from '../../../../../../shared/ai/providers.ts'
import type { AiStatus } from '../../../../../../shared/ai/status.ts'
import type { AiAssistTarget } from '../../../../../../shared/ai/targets.ts'
import { compareCodeUnits } from '../../../../../../shared/compareCodeUnits.ts'
import type { Block, ListedBlock, ListedPrompt } from '../../../../../../shared/items.ts'
import { promptKindLabel } from '../../../../../../shared/text/categories.ts'
import { compareNames } from '../../../../../foundation/textOrder.ts'
import { kindIdOf } from '../../../../../library/entries/promptKinds.ts'

/**
 * These two have no item to pick, so they stay out of AiAssistTarget and need no entry in PICKERS
 * and no case in listItems.
 */
export type ChatPreview = 'chat' | 'chatSummary'
export type PreviewTarget = AiAssistTarget | ChatPreview

export const TARGET_CHOICES: readonly { value: PreviewTarget; label: string }[] = [
  { value: 'block', label: 'A block' },
  { value: 'embeddedBlock', label: 'A block inside a prompt' },
  { value: 'staticPrompt', label: 'A static prompt' },
  { value: 'markdownDoc', label: 'A Markdown document' },
  { value: 'grade', label: 'Evaluate: Grade' },
  { value: 'privacy', label: 'Evaluate: Privacy' },
  { value: 'chat', label: 'A chat message' },
  { value: 'chatSummary', label: 'A chat summary (local model)' },
]

interface Picker {
  label: string
  /** The entry that takes what is typed; an evaluation has none. */
  newItem?: string
  help: string
}

/**
 * Shared by 'grade' and 'privacy'. It has no newItem because an evaluation reads a saved item, so
 * there is nothing to type.
 */
const EVALUATION_PICKER: Picker = {
  label: 'Item',
  help: 'Evaluate reads the saved item: comments taken out, a prompt made of blocks put together in order, and a Markdown document as it is. Grade leaves variables as written, and Privacy fills them in.',
}

/**
 * Keyed by AiAssistTarget, so a target added to that type fails the type check until it gets a
 * picker here.
 */
export const PICKERS: Readonly<Record<AiAssistTarget, Picker>> = {
  block: {
    label: 'Block',
    newItem: 'A new block',
    help: 'Choose one of your blocks to see the request for it: its name and text are filled in, and it is not used as its own example.',
  },
  embeddedBlock: {
    label: 'Block',
    newItem: 'A new block',
    help: 'Choose a block that belongs to one of your prompts to see the request for it: its name and text are filled in.',
  },
  staticPrompt: {
    label: 'Static prompt',
    newItem: 'A new static prompt',
    help: 'Choose one of your static prompts to see the request for it: its name and text are filled in.',
  },
  markdownDoc: {
    label: 'Markdown document',
    newItem: 'A new Markdown document',
    help: 'Choose one of your documents to see the request for it: its name and text are filled in.',
  },
  grade: EVALUATION_PICKER,
  privacy: EVALUATION_PICKER,
}

export interface PickedItem {
  id: string
  /**
   * Tells which list the id comes from, since blocks and prompts can stand side by side in one
   * list of choices.
   */
  kind: 'block' | 'prompt'
  /**
   * What the list shows and is sorted by. It may add the owner or the kind to the name, while name
   * stays as stored.
   */
  label: string
  name: string
  text: string
  /** Whose blocks are its examples. */
  libraryId: string
}

/**
 * Blocks in embedded name their prompt in scopedToPromptId, and that prompt must be in prompts or
 * the block is not offered.
 */
interface Library {
  blocks: readonly ListedBlock[]
  embedded: readonly Block[]
  prompts: readonly ListedPrompt[]
}

/**
 * The type matters for 'block' and 'embeddedBlock' and is ignored for the other targets. Sorting
 * in place leaves the library as it was, because listItems builds a new array in each case. Equal
 * labels fall back to the id, which keeps items of the same name in a fixed order.
 */
export function itemsFor(target: AiAssistTarget, type: string, library: Library): PickedItem[] {
  return listItems(target, type, library).sort(
    (a, b) => compareNames(a.label, b.label) || compareCodeUnits(a.id, b.id),
  )
}

function listItems(target: AiAssistTarget, type: string, library: Library): PickedItem[] {
  const { blocks, embedded, prompts } = library
  switch (target) {
    case 'block':
      return blocks.filter((block) => block.type === type).map((block) => blockItem(block))
    case 'embeddedBlock':
      // flatMap filters and maps in one step: an empty array drops the block, an array of one
      // keeps it. Dropped are blocks without a listed owner, archived ones and those of another
      // type.
      return embedded.flatMap((block) => {
        const owner = prompts.find(({ id }) => id === block.scopedToPromptId)
        if (!owner || block.archivedAt || block.type !== type) return []
        // A block 'Tone' in the prompt 'Letter' is listed as 'Tone (in Letter)', which tells it
        // from a 'Tone' in another prompt. Its name in the request stays 'Tone'.
        const item = blockItem(block, `${block.name} (in ${owner.name})`)
        // The library of the owning prompt replaces the block's own, as that is where its examples
        // are taken from.
        return [{ ...item, libraryId: owner.libraryId }]
      })
    case 'staticPrompt':
      return prompts
        .filter((prompt) => kindIdOf(prompt) === 'static')
        .map((prompt) => promptItem(prompt))
    case 'markdownDoc':
      // A Skill written as one text has the same editor.
      return prompts
        .filter((prompt) => ['markdown', 'staticSkill'].includes(kindIdOf(prompt)))
        .map((prompt) => promptItem(prompt))
    case 'grade':
    case 'privacy':
      // Blocks of every type and prompts of every kind are mixed here, so each label says what its
      // item is. Embedded blocks are not offered by themselves.
      return [
        ...blocks.map((block) => blockItem(block, `${block.name} (Block)`)),
        ...prompts.map((prompt) =>
          promptItem(prompt, `${prompt.name} (${promptKindLabel(prompt)})`),
        ),
      ]
  }
}

/**
 * Call it through an arrow function in map: passed directly, it would get the index as its label.
 */
function blockItem(block: Block, label = block.name): PickedItem {
  const { id, name, content, libraryId } = block
  return { id, kind: 'block', label, name, text: content, libraryId }
}

function promptItem(prompt: ListedPrompt, label = prompt.name): PickedItem {
  // A prompt without staticText gets an empty text, so PickedItem.text is a string for it too.
  const { id, name, staticText = '', libraryId } = prompt
  return { id, kind: 'prompt', label, name, text: staticText, libraryId }
}

export function blockTypeChoices(configured: readonly string[], blocks: readonly Block[]) {
  // Trimming makes ' Email ' and 'Email' one choice, and blank types are dropped. Upper and lower
  // case still count as different.
  const used = blocks.map(({ type }) => type.trim()).filter((type) => type !== '')
  // The Set removes types that are built in, configured and in use at once, so each is offered a
  // single time.
  const types = new Set([...AI_INSTRUCTION_BLOCK_TYPES, ...configured, ...used])
  return [...types].sort(compareNames)
}

/** Also those that aren't set up: the preview shows what they would get. */
export function providerChoices({ providers }: AiStatus) {
  return configuredAiProviderChoices(() => true).map(({ id, label }) => {
    // The local model is downloaded rather than set up, so its label ends in ', not downloaded'
    // where another provider's ends in ', not set up'.
    const missing = id === LOCAL_AI_PROVIDER ? 'not downloaded' : 'not set up'
    return { id, label: providers[id].configured ? label : `${label}, ${missing}` }
  })
}

export function usesSentence(scope: 'default' | AiProviderId): string {
  return scope === 'default'
    ? 'Uses the instructions for every provider.'
    : `Uses ${AI_PROVIDERS[scope].label}'s own instructions.`
}
