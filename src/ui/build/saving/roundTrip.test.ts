/*
 * Plays random edits on a build, saves now and then, and checks that the canvas shows the same
 * text before and after each save. Blocks and prompts go through the back end's own functions on a
 * test library, without an API between. Each round picks a change with randomAct and applies it.
 * When it saves, save sends what the screen would send and seeds the build from the stored prompt,
 * so that the next save is an update.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { Random } from '../../../../tests/support/random.ts'
import {
  createBlock,
  deleteBlock,
  getBlock,
  getBlocksById,
  setBlockArchived,
} from '../../../main/library/blocks/blocks.ts'
import { resolvePromptText } from '../../../main/library/prompts/resolve.ts'
import {
  createPromptFromCode,
  updatePromptFromCode,
} from '../../../main/library/prompts/saveFromCode.ts'
import { openTestLibrary } from '../../../main/storage/testLibrary.ts'
import type { ListedBlock } from '../../../shared/items.ts'
import { composeRenderedText } from '../../../shared/text/blocks.ts'
import { type Build, type BuildChange, canSave, newBuild } from '../composition/build.ts'
import {
  type CanvasBlocks,
  orderedBlocks,
  referencedIds,
  withEdits,
} from '../composition/canvasBlocks.ts'
import * as does from '../composition/changes.ts'
import { compositionChanged } from '../composition/compositionChanged.ts'
import { codeToSave } from './blocksCode.ts'
import { beganFrom, promptFields } from './requests.ts'

const SETTINGS = { categories: ['User Prompt'], hasTags: true }

/** What the screen knows of the blocks on its canvas. */
function readBlocks(build: Build): CanvasBlocks {
  // Several cards may name the same block; the lookup and the names below go by block id, not by
  // card.
  const ids = referencedIds(build.composition.state.entries)
  const found = new Map(getBlocksById(ids).map((block) => [block.id, block as ListedBlock]))
  const entries = ids.map((id) => {
    const block = found.get(id)
    return [id, block ? { block, archived: block.archivedAt !== null } : null] as const
  })
  // The held edits lie over the stored blocks, as on the screen. An id that isn't found goes by
  // 'b', the name of the one block that the test deletes from its library list.
  return {
    lookup: withEdits(new Map(entries), build.embeddedEdits),
    removedNames: new Map(ids.filter((id) => !found.has(id)).map((id) => [id, 'b'])),
  }
}

const shownText = (build: Build) => composeRenderedText(orderedBlocks(build, readBlocks(build)))

function save(build: Build): Build {
  // The name stands after the spread, so it replaces the title from promptFields.
  const input = {
    ...promptFields(build, 'dynamic', SETTINGS),
    name: 'Played',
    code: codeToSave(build, readBlocks(build), 'dynamic'),
  }
  // The first save of a build creates the prompt; later ones update it and send along what the
  // edits began from.
  const { activePrompt } = build
  const prompt = activePrompt
    ? updatePromptFromCode(activePrompt.id, { ...input, began: beganFrom(activePrompt, build) })!
    : createPromptFromCode(input)
  return does.seedFromPrompt(prompt)(build)
}

/** One thing that a person may do, on a card of the canvas or with a block of the library. */
function randomAct(random: Random, build: Build, library: string[], count: number): BuildChange {
  const { entries } = build.composition.state
  const includes = { includeName: random.chance(0.5), includeType: random.chance(0.5) }
  // With three cards this can be 3, the place after the last. A move has no such place, so it is
  // cut to 2 below.
  const index = Math.floor(random.next() * (entries.length + 1))
  const text = `Text ${count}`
  const addition = () =>
    random.chance(0.5) ? does.addReference(random.pick(library), includes, index) : addDraft
  // The new card's id is known only once it has been added. It is read from the last entry, so the
  // addition has to land at the end.
  const addDraft: BuildChange = (held) => {
    const added = does.addEmbeddedBlock('Role', includes)(held)
    const id = added.composition.state.entries.at(-1)!.instanceId
    const saveToLibrary = random.chance(0.2)
    return does.changeNewBlock(id, { name: text, content: text, saveToLibrary })(added)
  }
  if (entries.length === 0) return addition()

  const { instanceId, ...entry } = random.pick(entries)
  // Null for a new draft or a deleted block; both then get an addition in place of an edit or a
  // conversion.
  const block = entry.kind === 'reference' ? getBlock(entry.blockId) : null
  const edit = { name: text, type: 'Task', content: text, tags: [] }
  // All the changes are made before one is picked, so each call draws the same kinds of random
  // numbers whatever is chosen. Additions stand here more than once, which lets the canvas grow.
  return random.pick([
    addition(),
    addition(),
    does.undoCanvas,
    does.undoCanvas,
    does.redoCanvas,
    does.removeEntry(instanceId),
    does.moveEntryTo(instanceId, Math.min(index, entries.length - 1)),
    does.setBlockIncludes(instanceId, includes),
    does.changeNewBlock(instanceId, { content: text }),
    random.chance(0.1) ? does.clearCanvas() : addition(),
    block?.scopedToPromptId ? does.editEmbeddedBlock(block.id, edit, block) : addition(),
    block && !block.scopedToPromptId ? does.convertToEmbedded(instanceId, block) : addition(),
  ])
}

test('whatever is done on the canvas, what it shows is what is saved', (t) => {
  openTestLibrary(t)
  for (let seed = 1; seed <= 20; seed++) {
    const random = new Random(seed)
    const library = ['a', 'b', 'c'].map(
      (name) => createBlock({ type: 'Role', name, content: name }).id,
    )
    let build = newBuild()
    let saves = 0
    for (let count = 0; count < 150; count++) {
      build = randomAct(random, build, library, count)(build)
      // From here on one block is archived but can still be added, so saves have to cope with
      // archived blocks too.
      if (count === 50) setBlockArchived(library[0]!, true)
      if (!canSave(build) || random.chance(0.9)) continue

      // Taken before the save, because the build is replaced by one made from the stored prompt.
      const text = shownText(build)
      build = save(build)
      saves += 1
      const where = `seed ${seed}, after ${count} acts`
      // Three views have to agree: the canvas after the save, the text that the back end resolves,
      // and the check for unsaved changes.
      assert.equal(shownText(build), text, where)
      assert.equal(resolvePromptText(build.activePrompt!.id)?.text, text, where)
      assert.equal(compositionChanged(build, SETTINGS.categories), false, where)
      // Deleted, it keeps its place; but nobody can add it any more.
      if (count > 100 && library.length > 2) deleteBlock(library.splice(1, 1)[0]!)
    }
    // Without enough saves, a seed would pass with next to nothing compared.
    assert.ok(saves > 3)
  }
})
