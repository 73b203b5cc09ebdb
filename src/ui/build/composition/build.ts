/**
 * All that the Build screen holds of an item until it is saved. It changes by what the person does
 * (`changes.ts`). What others change comes in wherever nothing is changed here.
 */
import type { AcceptedAiRun } from '../../../shared/ai/runs.ts'
import type { Block, BlockRef, Prompt, PromptSetStep } from '../../../shared/items.ts'
import {
  type BlocksCodeReference,
  parseBlocksCode,
  wordsOfReference,
} from '../../../shared/text/blocksCode.ts'
import { defaultCategory, promptCategory, promptItemKind } from '../../../shared/text/categories.ts'
import { promptSetStepIncludes } from '../../../shared/text/promptSets.ts'
import type { BlockFields } from '../../items/form/blockFields.ts'
import {
  newSkillDraft,
  type SkillDraft,
  skillDraftOf,
  skillSaveTitle,
} from '../../items/skills/draft.ts'
import { type History, startHistory } from './history.ts'

export type BuildKind = 'prompt' | 'skill' | 'set'
export type CanvasView = 'visual' | 'code'

/** What the header line of a block shows in this prompt. */
export type BlockIncludes = Omit<BlockRef, 'blockId'>
/** What the heading of a step shows in this set. */
export type StepIncludes = Required<Omit<PromptSetStep, 'promptId'>>

/** One card on the canvas. The same block or prompt may stand on several. */
export type CanvasEntry = { instanceId: string } & (
  | ({ kind: 'reference'; blockId: string } & BlockIncludes)
  | { kind: 'new' }
  | ({ kind: 'step'; promptId: string } & StepIncludes)
)

/** What undo and redo go through. */
export interface Composition {
  entries: readonly CanvasEntry[]
  tags: readonly string[]
  /** On both sides of a switch between a prompt set and the others: what else it changed. */
  switched?: Pick<Build, 'buildKind' | 'maxCharCount'>
}

/** A block that exists only on the canvas. */
export interface NewBlockDraft extends BlockIncludes {
  name: string
  type: string
  content: string
  tags: readonly string[]
  saveToLibrary: boolean
}

export interface Build {
  /**
   * As it is stored, but for what is changed here: of that, as it was when the person began. Null for
   * a new item.
   */
  activePrompt: Prompt | null
  /** Others have changed what is changed here, too: once that is taken back, theirs shows. */
  isBehind: boolean
  composition: History<Composition>
  // Beside the history and emptied only with it: what undo brings back finds its text again.
  // What isn't on the canvas is neither saved nor, in a stored item, a change.
  /** By instance id. */
  newBlockDrafts: ReadonlyMap<string, NewBlockDraft>
  /** Changes to blocks of this prompt alone, by block id; they are saved with the prompt. */
  embeddedEdits: ReadonlyMap<string, Partial<BlockFields>>
  /** The same fields as they were when the person began to change them. */
  embeddedBegan: ReadonlyMap<string, Partial<BlockFields>>
  /** Of blocks of this prompt alone, by block or instance id; the latest last. */
  acceptedAiRuns: ReadonlyMap<string, AcceptedAiRun>
  /** Of new library blocks, by instance id. */
  acceptedLibraryBlockRuns: ReadonlyMap<string, AcceptedAiRun>
  canvasView: CanvasView
  /** The composition as typed, which is saved in place of the cards; null: none is typed. */
  codeEditText: string | null
  /** The same when typing began. */
  codeEditSnapshot: string
  buildKind: BuildKind
  promptName: string
  description: string
  /** Null: the usual one; empty: no category. */
  categoryPicked: string | null
  maxCharCount: number | null
  skill: SkillDraft
  /** What the person should read before going on; the next save takes it away. */
  notice: string
  /** Since then, it is told what is missing or why it failed. */
  hasTriedSave: boolean
}

/** Whatever a person does to it. */
export type BuildChange = (build: Build) => Build

const NOTHING_HELD = {
  isBehind: false,
  newBlockDrafts: new Map(),
  embeddedEdits: new Map(),
  embeddedBegan: new Map(),
  acceptedAiRuns: new Map(),
  acceptedLibraryBlockRuns: new Map(),
  canvasView: 'visual',
  codeEditText: null,
  codeEditSnapshot: '',
  notice: '',
  hasTriedSave: false,
} satisfies Partial<Build>

interface NewItem {
  kind?: BuildKind
  /** Blocks code to begin with. */
  code?: string
  /** Those that it names, as far as they are there. */
  blocks?: readonly Block[]
}

export function newBuild({ kind = 'prompt', code, blocks = [] }: NewItem = {}): Build {
  return {
    ...NOTHING_HELD,
    activePrompt: null,
    composition: startHistory({ entries: [], tags: [] }),
    buildKind: kind,
    promptName: '',
    description: '',
    categoryPicked: null,
    maxCharCount: null,
    skill: newSkillDraft,
    ...(code !== undefined && cardsOf(code, blocks)),
  }
}

/** Code that can't be read stays as it is, to be put right. */
function cardsOf(code: string, blocks: readonly Block[]): Partial<Build> {
  const parsed = parseBlocksCode(code)
  if (!parsed.ok) return { codeEditText: code, canvasView: 'code' }
  const newBlockDrafts = new Map<string, NewBlockDraft>()
  function holdDraft(draft: NewBlockDraft): CanvasEntry {
    const instanceId = newInstanceId()
    newBlockDrafts.set(instanceId, draft)
    return { kind: 'new', instanceId }
  }
  const entries = parsed.entries.map((entry): CanvasEntry => {
    if (entry.kind === 'new') return holdDraft(entry)
    const { id: blockId, includeName = false, includeType = false } = entry
    const includes = { includeName, includeType }
    const words = wordsToCopy(entry, blocks)
    return words
      ? holdDraft({ ...words, ...includes, saveToLibrary: false })
      : { kind: 'reference', instanceId: newInstanceId(), blockId, ...includes }
  })
  return { composition: startHistory({ entries, tags: [] }), newBlockDrafts }
}

/** A new prompt can't refer to a block that only another one has. Null where the library has it. */
function wordsToCopy(entry: BlocksCodeReference, blocks: readonly Block[]) {
  const block = blocks.find(({ id }) => id === entry.id)
  return block?.scopedToPromptId === null ? null : wordsOfReference({ ...block, ...entry })
}

export function buildOf(prompt: Prompt): Build {
  return {
    ...NOTHING_HELD,
    activePrompt: prompt,
    composition: startHistory({ entries: entriesOf(prompt), tags: prompt.tags }),
    buildKind: kindOfPrompt(prompt),
    promptName: prompt.name,
    description: prompt.description,
    categoryPicked: promptCategory(prompt),
    maxCharCount: prompt.maxCharCount,
    skill: skillDraftOf(prompt),
  }
}

function entriesOf(prompt: Prompt): CanvasEntry[] {
  if (prompt.format === 'set') {
    return savedStepsOf(prompt).map((step) => ({
      kind: 'step',
      instanceId: newInstanceId(),
      promptId: step.promptId,
      ...promptSetStepIncludes(step),
    }))
  }
  return (prompt.blockRefs ?? []).map((ref) => ({
    kind: 'reference',
    instanceId: newInstanceId(),
    ...ref,
  }))
}

export function savedStepsOf({ promptSteps, promptIds = [] }: Prompt): readonly PromptSetStep[] {
  return promptSteps ?? promptIds.map((promptId) => ({ promptId }))
}

export function kindOfPrompt({ format, promptType }: Prompt): BuildKind {
  const kind = promptItemKind(format, promptType)
  return kind === 'document' ? 'prompt' : kind
}

export function newInstanceId(): string {
  return crypto.randomUUID()
}

/** A saved item stays what it is; a new one is what the person chose. */
export function isSet({
  activePrompt,
  buildKind,
}: Pick<Build, 'activePrompt' | 'buildKind'>): boolean {
  return activePrompt ? activePrompt.format === 'set' : buildKind === 'set'
}

/** Whether a new item holds anything, also what only undo would bring back. */
export function isBegun({ composition: { past, future }, description }: Build): boolean {
  const hasHeld = [...past, ...future].some(({ entries, tags }) => entries.length + tags.length > 0)
  return hasHeld || description !== ''
}

/** `categories`: those that the person has set up. */
export function categoryOf(
  { categoryPicked, buildKind }: Build,
  categories: readonly string[],
): string {
  const format = buildKind === 'set' ? 'set' : 'standard'
  return categoryPicked ?? defaultCategory(format, buildKind === 'skill', categories)
}

export function titleToSave({ buildKind, promptName, skill }: Build): string {
  return buildKind === 'skill' ? skillSaveTitle(promptName, skill.frontMatter) : promptName.trim()
}

/** Whether there is something to save, and nothing in it that is only half written. */
export function canSave(build: Build): boolean {
  const { entries } = build.composition.state
  if (isSet(build)) return entries.length > 0
  const hasContent = build.codeEditText !== null || entries.length > 0
  return hasContent && !unfinishedBlock(build)
}

/** The first new block that still needs a name or a text. */
export function unfinishedBlock({ composition, newBlockDrafts }: Build): CanvasEntry | undefined {
  return composition.state.entries.find(({ kind, instanceId }) => {
    if (kind !== 'new') return false
    const draft = newBlockDrafts.get(instanceId)
    return !draft || draft.name.trim() === '' || draft.content.trim() === '' || draft.type === ''
  })
}
