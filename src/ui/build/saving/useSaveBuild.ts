/*
 * Sends the build on the canvas to the back end as a prompt, a Skill or a set, and guards it
 * against being left unsaved. saveBuild checks that a save is possible and that there is a name,
 * then hands useItemSave the steps: send, reload the lists, finish. A new item is created in the
 * chosen library and folder; a stored one is updated together with what the edits began from.
 * Afterwards the canvas is either seeded from the saved prompt or given up, with the prompt kept
 * in `left` until its screen opens.
 */
import { type RefObject, useState } from 'react'
import { AppError } from '../../../shared/errors.ts'
import type { Prompt, SaveMode } from '../../../shared/items.ts'
import { parseBlocksCode } from '../../../shared/text/blocksCode.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { ApiError } from '../../foundation/api/request.ts'
import { nameOrNew } from '../../foundation/state/droppedText.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useNavigation } from '../../foundation/state/useNavigation.tsx'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import { useLeaveGuard } from '../../foundation/useLeaveGuard.ts'
import { useItemSave } from '../../items/form/useItemSave.ts'
import { SKILL_TITLE_MESSAGE } from '../../items/skills/draft.ts'
import { skillForSave } from '../../items/skills/skillForSave.ts'
import { type Build, type BuildKind, canSave, isSet, titleToSave } from '../composition/build.ts'
import { beginSave, seedFromPrompt } from '../composition/changes.ts'
import { BUILD_KEY, type BuildData, type HeldBuild } from '../useBuild.ts'
import { aiRunForSave, newLibraryBlockRuns } from './aiRuns.ts'
import { codeToSave, savedEntries } from './blocksCode.ts'
import { beganFrom, promptFields, setFields } from './requests.ts'

const KIND_WORDS = { prompt: 'prompt', skill: 'Skill', set: 'prompt set' } as const

const NAME_MESSAGES: Readonly<Record<BuildKind, string>> = {
  prompt: 'Give this prompt a name to save it.',
  skill: SKILL_TITLE_MESSAGE,
  set: 'Give this prompt set a name to save it.',
}

/** Saves what is on the canvas, and asks before anything takes it away. */
export function useSaveBuild(data: BuildData, nameField: RefObject<HTMLInputElement | null>) {
  const { build, change, hasChanged, libraryId, newPlace, held } = data
  const { blocks, areBlocksKnown, readBlocksAhead } = data
  const { config, reloadPrompts, reloadBlocks } = useAppData()
  const { openItem } = useNavigation()
  const { readOnlyReason } = useLibraries()
  const settings = { categories: config.promptTypes, hasTags: useFeature('tags') }
  const { activePrompt, buildKind, codeEditText } = build
  const allHeld: HeldBuild = { build, outputs: held.entries, place: newPlace.place }
  // Outputs that are held count as something to lose, even when the build itself hasn't changed.
  const guard = useLeaveGuard(hasChanged || held.entries.length > 0, leaveQuestion(build), {
    text: {
      key: BUILD_KEY,
      held: allHeld,
      what: nameOrNew(build.promptName, KIND_WORDS[buildKind]),
      changes: activePrompt?.id,
      target: {
        screen: 'canvas',
        request: activePrompt
          ? { prompt: activePrompt }
          : { create: isSet(build) ? 'set' : 'prompt' },
      },
    },
  })
  const { save, saving, justSaved, problem } = useItemSave(guard, 'Failed to save.')
  /** It is saved as a text, so the canvas has nothing more to say about it. */
  const [left, setLeft] = useState<{ prompt: Prompt; warning: string } | null>(null)
  const lacksName = titleToSave(build) === ''
  // Without the blocks being known, the code can't tell a deleted block from one not read yet.
  // Once `left` is set, the prompt is already stored, and a second save is barred.
  const canSaveNow = areBlocksKnown && canSave(build) && !left

  async function sendPrompt(saveMode: SaveMode): Promise<Prompt> {
    // The back end takes no empty text. To the reader of typed code it is one like any other.
    const parsed = codeEditText === '' ? parseBlocksCode(codeEditText) : null
    // Typed code that is empty fails here with the parser's own message, and nothing is sent.
    if (parsed?.ok === false) throw new AppError(400, parsed.message)

    const skill = await skillForSave(build.skill, activePrompt)
    // Typed code goes as it stands. The `??` matters: an empty text is still typed code and must
    // not be replaced by that of the canvas.
    const input = {
      ...promptFields(build, saveMode, settings),
      ...skill.fields,
      code: codeEditText ?? codeToSave(build, blocks, saveMode),
    }
    // Uses the same saveMode as the code above, because the runs name new blocks by their place in
    // it. If a static save drops a deleted first card, a block in the fifth place has index 3, not
    // 4. Typed code may order blocks differently, so no places are sent with it.
    const saved = savedEntries(build, blocks, saveMode)
    const blockRuns = codeEditText === null ? newLibraryBlockRuns(build, saved) : []
    const run = aiRunForSave(build)
    if (!activePrompt) {
      const { folderId } = newPlace.place
      return apiClient.prompts
        .createFromCode({ ...input, folderId }, libraryId, blockRuns, run)
        .catch(nameOtherPlace)
    }
    // The Skill's part comes last, so it wins over fields of the same name.
    const began = { ...beganFrom(activePrompt, build), ...skill.began }
    return apiClient.prompts.updateFromCode(activePrompt.id, { ...input, began }, blockRuns, run)
  }

  async function sendSet(): Promise<Prompt> {
    const fields = setFields(build, settings)
    if (activePrompt) {
      const began = beganFrom(activePrompt, build)
      return apiClient.prompts.update(activePrompt.id, { ...fields, began })
    }
    const { folderId } = newPlace.place
    // A set is created as dynamic whatever mode saveBuild was given.
    const kind = { saveMode: 'dynamic', format: 'set' } as const
    return apiClient.prompts.create({ ...fields, ...kind, folderId }, libraryId)
  }

  function saveBuild(saveMode: SaveMode, leaves: boolean) {
    // Also stops a second click while the first save is under way.
    if (!canSaveNow || saving) return
    change(beginSave)
    // Nothing is sent without a title; the person is taken to the field that lacks it.
    if (lacksName) return nameField.current?.focus()

    // Filled by send and read by reload, so reload has to run after it. For a set it stays empty.
    let blockIds: string[] = []
    save({
      async send() {
        if (isSet(build)) return sendSet()
        const prompt = await sendPrompt(saveMode).catch(async (error) => {
          // A block may be gone: then its card says so, and what can be done.
          await reloadBlocks().catch(() => {})
          throw codeEditText === null && isUnknownBlock(error) ? NO_SUCH_BLOCK : error
        })
        blockIds = prompt.blockRefs?.map(({ blockId }) => blockId) ?? []
        return prompt
      },
      // The cards of blocks that were new stay in sight.
      reload: () => Promise.all([reloadPrompts(), reloadBlocks(), readBlocksAhead(blockIds)]),
      held,
      word: KIND_WORDS[buildKind],
      // A static save gives up the canvas even with a warning, which then shows as lastWarning.
      // Any other save with a warning stays on the canvas and seeds it, even if the person meant
      // to leave.
      finish(prompt, warning) {
        if (saveMode === 'static' || (leaves && !warning)) setLeft({ prompt, warning })
        else change(seedFromPrompt(prompt, warning))
        // After a static save that doesn't leave, or one with a warning, the prompt opens only
        // through goOn.
        if (leaves && !warning) openItem('prompt', prompt.id)
      },
    })
  }

  return {
    guard,
    saveBuild,
    canSave: canSaveNow,
    /** Also when it is saved, and the next screen isn't there yet. */
    isStill: saving || left !== null,
    saving,
    justSaved,
    message:
      build.notice ||
      (build.hasTriedSave ? (lacksName ? NAME_MESSAGES[buildKind] : problem) : '') ||
      readOnlyReason(libraryId),
    /** What the person should read before going on to the saved prompt. */
    lastWarning: left?.warning ?? '',
    goOn: () => left && openItem('prompt', left.prompt.id),
  }
}

/** Whoever works with cards has seen no ids. */
function isUnknownBlock(error: unknown): boolean {
  // Goes by the first words of the back end's message, so the two have to change together.
  return error instanceof ApiError && error.message.startsWith('No block found with id')
}
const NO_SUCH_BLOCK = new AppError(
  409,
  'A block of this prompt isn’t here any more. Take it out to save the rest.',
)

/** A new prompt can still go where all blocks may be used. */
function nameOtherPlace(error: unknown): never {
  // Throws in both cases, so the catch in sendPrompt adds no other result to its type. It is used
  // for new prompts alone, as a stored one has its library already.
  const isElsewhere = error instanceof ApiError && error.code === 'CROSS_LIBRARY_REF'
  throw isElsewhere
    ? new AppError(409, `${error.message} Or choose your personal library under Location.`)
    : error
}

export function leaveQuestion(build: Build) {
  // A stored item loses only what changed since; a new one loses all that was put on the canvas.
  const lost = build.activePrompt
    ? `your unsaved changes to this ${KIND_WORDS[build.buildKind]}`
    : `the ${isSet(build) ? 'prompts' : 'blocks'} and tags you've added here`
  return {
    title: 'Discard your changes?',
    text: `You'll lose ${lost}. Keep editing to go back and save.`,
    discardLabel: 'Discard Changes',
  }
}
