/** What a person does on the Build screen, as changes to what it holds. */
import type { AcceptedAiRun } from '../../../shared/ai/runs.ts'
import type { Block, Prompt } from '../../../shared/items.ts'
import { sameValue } from '../../../shared/saves/sameValue.ts'
import { PROMPT_SET_MAX_STEPS } from '../../../shared/text/promptSets.ts'
import type { BlockFields } from '../../items/form/blockFields.ts'
import { followStored } from '../../items/form/edits.ts'
import { stateToFields } from '../../items/skills/frontMatter.ts'
import {
  type BlockIncludes,
  type Build,
  type BuildChange,
  type BuildKind,
  buildOf,
  type CanvasEntry,
  type CanvasView,
  type Composition,
  type NewBlockDraft,
  newInstanceId,
  type StepIncludes,
} from './build.ts'
import { type History, nextStep, redo, startHistory, undo } from './history.ts'

/** Undo and redo go through cards and tags, not through what is typed. */
export const undoCanvas: BuildChange = (build) => goTo(build, undo(build.composition))

export const redoCanvas: BuildChange = (build) => goTo(build, redo(build.composition))

function goTo(build: Build, composition: History<Composition>): Build {
  const { switched } = composition.state
  const isAcross = switched && (switched.buildKind === 'set') !== (build.buildKind === 'set')
  return { ...build, ...(isAcross && switched), composition }
}

/** Without an index, it goes to the end. Typed code makes way for it: it would be saved without it. */
export function addReference(
  blockId: string,
  includes: BlockIncludes,
  index = Number.POSITIVE_INFINITY,
): BuildChange {
  const entry: CanvasEntry = {
    kind: 'reference',
    instanceId: newInstanceId(),
    blockId,
    ...includes,
  }
  const add = changeEntries((entries) => entries.toSpliced(index, 0, entry))
  return (build) => ({ ...add(build), codeEditText: null })
}

export function addStep(
  promptId: string,
  includes: StepIncludes,
  index = Number.POSITIVE_INFINITY,
): BuildChange {
  const entry: CanvasEntry = { kind: 'step', instanceId: newInstanceId(), promptId, ...includes }
  const add = changeEntries((entries) => entries.toSpliced(index, 0, entry))
  return (build) =>
    build.composition.state.entries.length < PROMPT_SET_MAX_STEPS
      ? add(build)
      : { ...build, notice: `A prompt set holds up to ${PROMPT_SET_MAX_STEPS} steps.` }
}

/** A new block of this prompt alone. Typed code makes way for it, too. */
export function addEmbeddedBlock(type: string, includes: BlockIncludes): BuildChange {
  const instanceId = newInstanceId()
  const draft = { name: '', type, content: '', tags: [], saveToLibrary: false, ...includes }
  const add = changeEntries((entries) => [...entries, { kind: 'new', instanceId }])
  return (build) => holdDraft(instanceId, draft)(showView('visual')(add(build)))
}

/** Puts a copy in the place of a library block, for this prompt alone. */
export function convertToEmbedded(instanceId: string, block: Block): BuildChange {
  const copyId = newInstanceId()
  return (build) => {
    const { entries } = build.composition.state
    const reference = entries.find((entry) => entry.instanceId === instanceId)
    if (reference?.kind !== 'reference') return build
    const { name, type, content, tags } = block
    const { includeName, includeType } = reference
    const draft = { name, type, content, tags, saveToLibrary: false, includeName, includeType }
    const replace = changeEntry(instanceId, () => ({ kind: 'new', instanceId: copyId }))
    return holdDraft(copyId, draft)(replace(build))
  }
}

export function changeNewBlock(instanceId: string, change: Partial<NewBlockDraft>): BuildChange {
  return (build) => {
    const draft = build.newBlockDrafts.get(instanceId)
    return draft ? holdDraft(instanceId, { ...draft, ...change })(build) : build
  }
}

/** Holds a change to a block of this prompt alone until the prompt is saved. */
export function editEmbeddedBlock(
  blockId: string,
  edit: Partial<BlockFields>,
  /** The same fields as they were. */
  began: Partial<BlockFields>,
): BuildChange {
  // The other fields go on following what others write in them.
  const fields = (Object.keys(edit) as (keyof BlockFields)[]).filter(
    (field) => !sameValue(edit[field], began[field]),
  )
  const only = (from: Partial<BlockFields>) =>
    Object.fromEntries(fields.map((field) => [field, from[field]]))
  return ({ embeddedEdits, embeddedBegan, ...build }) => ({
    ...build,
    embeddedEdits: new Map(embeddedEdits).set(blockId, {
      ...embeddedEdits.get(blockId),
      ...only(edit),
    }),
    embeddedBegan: new Map(embeddedBegan).set(blockId, {
      ...only(began),
      ...embeddedBegan.get(blockId),
    }),
  })
}

export function removeEntry(instanceId: string): BuildChange {
  return changeEntries((entries) => entries.filter((entry) => entry.instanceId !== instanceId))
}

/** Takes blocks that are gone out of the prompt. */
export function removeReferences(blockIds: ReadonlySet<string>): BuildChange {
  return changeEntries((entries) =>
    entries.filter((entry) => entry.kind !== 'reference' || !blockIds.has(entry.blockId)),
  )
}

export function clearCanvas(): BuildChange {
  return changeEntries(() => [])
}

/** By one place: -1 is up. */
export function moveEntry(instanceId: string, by: -1 | 1): BuildChange {
  return changeEntries((entries) => {
    const index = entries.findIndex((entry) => entry.instanceId === instanceId)
    return moveWithin(entries, index, index + by)
  })
}

/** `index`: its place once it is taken out of the list. Put back where it was, nothing has changed. */
export function moveEntryTo(instanceId: string, index: number): BuildChange {
  return (build) => {
    const { entries } = build.composition.state
    const from = entries.findIndex((entry) => entry.instanceId === instanceId)
    return from === index ? build : changeEntries(() => moveWithin(entries, from, index))(build)
  }
}

function moveWithin(entries: readonly CanvasEntry[], from: number, to: number) {
  if (from < 0 || to < 0 || to >= entries.length) return entries
  return entries.toSpliced(from, 1).toSpliced(to, 0, entries[from])
}

export function setBlockIncludes(
  instanceId: string,
  includes: Partial<BlockIncludes>,
): BuildChange {
  return changeEntry(instanceId, (entry) =>
    entry.kind === 'reference' ? { ...entry, ...includes } : entry,
  )
}

export function setStepIncludes(instanceId: string, includes: Partial<StepIncludes>): BuildChange {
  return changeEntry(instanceId, (entry) =>
    entry.kind === 'step' ? { ...entry, ...includes } : entry,
  )
}

export function setTags(tags: readonly string[]): BuildChange {
  return changeComposition((composition) => ({ ...composition, tags }))
}

/** Between prompt and Skill; what their limits count differs. */
export function changeKind(buildKind: BuildKind): BuildChange {
  return (build) => ({ ...build, buildKind, maxCharCount: null })
}

/** Between a prompt set and the others, which are built of other things. */
export function switchAcrossPromptSet(buildKind: BuildKind): BuildChange {
  return (build) => {
    const { composition, maxCharCount } = build
    const { state } = composition
    const before = { ...state, switched: { buildKind: build.buildKind, maxCharCount } }
    const switched = { buildKind, maxCharCount: null }
    return {
      ...showView('visual')(build),
      ...switched,
      composition: nextStep(
        { ...composition, state: before },
        { entries: [], tags: state.tags, switched },
      ),
      notice: '',
      hasTriedSave: false,
    }
  }
}

export const beginSave: BuildChange = (build) => ({ ...build, notice: '', hasTriedSave: true })

/** Typed code never becomes cards: it is saved, or goes when its view is left. */
export function showView(canvasView: CanvasView): BuildChange {
  return (build) => ({
    ...build,
    canvasView,
    codeEditText: canvasView === 'code' ? build.codeEditText : null,
  })
}

/** `code`: what the Code view shows of the cards. */
export function startCodeEdit(code: string): BuildChange {
  return (build) => ({ ...build, codeEditText: code, codeEditSnapshot: code })
}

/**
 * An accepted rewrite of a text on the canvas; null once it is undone. `key`: its instance or embedded
 * block.
 */
export function rememberAiRun(key: string, run: AcceptedAiRun | null): BuildChange {
  return (build) => {
    if (!run) {
      const without = (runs: ReadonlyMap<string, AcceptedAiRun>) =>
        new Map([...runs].filter(([of]) => of !== key))
      return {
        ...build,
        acceptedLibraryBlockRuns: without(build.acceptedLibraryBlockRuns),
        acceptedAiRuns: without(build.acceptedAiRuns),
      }
    }
    if (run.target === 'block') {
      const runs = new Map(build.acceptedLibraryBlockRuns).set(key, run)
      return { ...build, acceptedLibraryBlockRuns: runs }
    }
    const runs = new Map(build.acceptedAiRuns)
    runs.delete(key) // it becomes the latest
    return { ...build, acceptedAiRuns: runs.set(key, run) }
  }
}

/** Goes on with what was saved, here or by others. */
export function seedFromPrompt(prompt: Prompt, notice = ''): BuildChange {
  return ({ canvasView, composition }) => {
    const build = buildOf(prompt)
    return {
      ...build,
      composition: withKeptCards(build.composition, composition),
      canvasView,
      notice,
    }
  }
}

/** Takes in what others have made of the item, wherever nothing is changed here. */
export function followPrompt(prompt: Prompt): BuildChange {
  return (build) => {
    const { activePrompt, composition, skill } = build
    if (!activePrompt) return build
    const now = buildOf(prompt)
    const edits = { draft: typedFields(build), began: typedFields(buildOf(activePrompt)) }
    const { draft, began } = followStored(edits, typedFields(now))
    const keepsCards = isComposed(build)
    return {
      ...build,
      ...draft,
      isBehind: true,
      skill: { ...skill, frontMatter: draft.frontMatter },
      composition: keepsCards ? composition : withKeptCards(now.composition, composition),
      activePrompt: {
        ...prompt,
        ...(keepsCards && compositionOf(activePrompt)),
        ...(began.buildKind !== now.buildKind && kindOf(activePrompt)),
        // Others may read there what is written here.
        libraryId: activePrompt.libraryId,
        name: began.promptName,
        description: began.description,
        category: began.categoryPicked ?? '',
        maxCharCount: began.maxCharCount,
        skill: stateToFields(began.frontMatter),
      },
    }
  }
}

/** Whether the cards, or what is held of them, go back to a state that others may have changed. */
function isComposed({ composition, codeEditText, embeddedEdits }: Build): boolean {
  const { past, future } = composition
  return past.length + future.length + embeddedEdits.size > 0 || codeEditText !== null
}

function typedFields(build: Build) {
  const { buildKind, promptName, description, categoryPicked, maxCharCount, skill } = build
  const { frontMatter } = skill
  return { buildKind, promptName, description, categoryPicked, maxCharCount, frontMatter }
}

function compositionOf(prompt: Prompt) {
  const { saveMode, staticText, blockRefs, promptSteps, promptIds, tags } = prompt
  return { saveMode, staticText, blockRefs, promptSteps, promptIds, tags } as Partial<Prompt>
}

function kindOf({ kind, promptType }: Prompt) {
  return { kind, promptType }
}

/** Cards that are still there keep the focus. */
function withKeptCards(
  { state }: History<Composition>,
  before: History<Composition>,
): History<Composition> {
  const cards = Map.groupBy(before.state.entries, subjectOf)
  const entries = state.entries.map((entry) => {
    const { instanceId } = cards.get(subjectOf(entry))?.shift() ?? entry
    return { ...entry, instanceId }
  })
  return startHistory({ entries, tags: state.tags })
}

function subjectOf(entry: CanvasEntry): string {
  if (entry.kind === 'new') return entry.instanceId
  return entry.kind === 'step' ? entry.promptId : entry.blockId
}

function holdDraft(instanceId: string, draft: NewBlockDraft): BuildChange {
  return (build) => ({
    ...build,
    newBlockDrafts: new Map(build.newBlockDrafts).set(instanceId, draft),
  })
}

function changeEntry(instanceId: string, change: (entry: CanvasEntry) => CanvasEntry): BuildChange {
  return changeEntries((entries) =>
    entries.map((entry) => (entry.instanceId === instanceId ? change(entry) : entry)),
  )
}

function changeEntries(
  change: (entries: readonly CanvasEntry[]) => readonly CanvasEntry[],
): BuildChange {
  return changeComposition(({ entries, tags }) => ({ entries: change(entries), tags }))
}

/** Each is one step of the history. */
function changeComposition(change: (composition: Composition) => Composition): BuildChange {
  return (build) => ({
    ...build,
    composition: nextStep(build.composition, change(build.composition.state)),
  })
}
