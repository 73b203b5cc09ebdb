import type { FirstItemsOrder } from '../../../shared/items.ts'
import type { Begun } from '../../../shared/schemas/began.ts'
import type { CopyInput } from '../../../shared/schemas/blocks.ts'
import type { ExpectedOutputInput } from '../../../shared/schemas/expectedOutputs.ts'
import type { NoteInput } from '../../../shared/schemas/notes.ts'
import { saveBegun } from '../overtakenSaves.ts'
import { withAiRuns } from './aiRuns.ts'
import { ask, askForList, askForNews } from './ask.ts'

/** What blocks and prompts can both do. */
export function itemOperations<
  Root extends '/blocks' | '/prompts',
  Input extends object,
  Patch extends object,
>(root: Root) {
  return {
    /** What has changed since a cursor; an empty one asks for the whole list. */
    news: (news: string) => askForNews(`GET ${root}?news`, { news }),
    archivedNews: (news: string) => askForNews(`GET ${root}?news`, { archived: true, news }),

    /** The beginning of the list, long before all of it can be there. */
    getFirst: ({ by, descending, count }: FirstItemsOrder) =>
      ask(`GET ${root}?first`, { first: count, by, descending }),

    /** Also one that is archived, or a block that a prompt embeds. */
    get: (id: string) => ask(`GET ${root}/:id`, { id }),

    create: async (input: Input, libraryId: string, aiRunId?: string) =>
      ask(`POST ${root}`, { libraryId }, await withAiRuns(input, aiRunId)),
    update: async (id: string, patch: Begun<Patch>, aiRunId?: string) =>
      saveBegun(
        patch,
        async (patch) => ask(`PATCH ${root}/:id`, { id }, await withAiRuns(patch, aiRunId)),
        { entityType: root === '/blocks' ? 'block' : 'prompt', id },
      ),
    delete: (id: string) => ask(`DELETE ${root}/:id`, { id }),
    copy: (id: string, input: CopyInput) => ask(`POST ${root}/:id/copy`, { id }, input),
    archive: (id: string) => ask(`POST ${root}/:id/archive`, { id }),
    restore: (id: string) => ask(`POST ${root}/:id/restore`, { id }),

    versions: (id: string) => askForList(`GET ${root}/:id/versions`, { id }),
    evaluation: (id: string) => ask(`GET ${root}/:id/evaluation`, { id }),
    notes: (id: string) => ask(`GET ${root}/:id/notes`, { id }),
    addNote: (id: string, input: NoteInput) => ask(`POST ${root}/:id/notes`, { id }, input),
    expectedOutputs: (id: string) => ask(`GET ${root}/:id/expected-outputs`, { id }),
    addExpectedOutput: (id: string, input: ExpectedOutputInput) =>
      ask(`POST ${root}/:id/expected-outputs`, { id }, input),
  }
}
