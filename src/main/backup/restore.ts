/*
 * Puts one library from a backup file back into storage, as work that runs through workAlone. The
 * library is read into a bundle, its texts are sealed, and writeBundle then gets a generator that
 * does the writing. The id, kind and name of the written library come back with the counts. The
 * bundle's files are dropped at the end, also after a failure.
 */
import type { RestoredLibrary } from '../../shared/backups.ts'
import { cutText } from '../../shared/cutText.ts'
import { PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import { sealTexts } from '../bundles/import/insertBundle.ts'
import { replaceInSteps } from '../bundles/import/replace.ts'
import { writeBundle } from '../bundles/import/writeBundle.ts'
import { dropBundleFiles } from '../bundles/read/readBundle.ts'
import { createLibrary } from '../storage/libraries.ts'
import type { Steps } from '../storage/transactions.ts'
import type { SuppliedKit } from '../sync/format/kits.ts'
import { type FoundLibrary, PERSONAL_LIBRARY_NAME, readLibraryOf } from './contents.ts'
import { workAlone } from './work.ts'

/**
 * The suffix counts towards this length. A library with an empty name becomes “(restored)”, since
 * the space before it is trimmed.
 */
const MAX_LIBRARY_NAME = 120

type Wanted = {
  folder: string
  fileName: string
  libraryId: string
  kit?: SuppliedKit | undefined
}

/** The personal library is replaced; any other comes back beside what is there. */
export function restoreFromBackup({ libraryId, ...place }: Wanted): Promise<RestoredLibrary> {
  return workAlone('restore', async () => {
    const found = await readLibraryOf(place, libraryId)
    try {
      // Blocks scoped to a prompt are left out: of five blocks with two scoped ones, three count.
      const counts = {
        blocks: found.bundle.blocks.filter((block) => !block.scopedToPromptId).length,
        prompts: found.bundle.prompts.length,
      }
      // This has to finish before restoreLibrary, whose generator isn't async and so can't await
      // anything.
      await sealTexts(found.bundle)
      return { ...(await restoreLibrary(found)), counts }
    } finally {
      dropBundleFiles(found.bundle)
    }
  })
}

function restoreLibrary({ kind, name, bundle }: FoundLibrary) {
  return writeBundle(bundle, function* (db): Steps<Omit<RestoredLibrary, 'counts'>> {
    if (kind === 'personal') {
      yield* replaceInSteps(db, bundle, PERSONAL_LIBRARY_ID)
      return { libraryId: PERSONAL_LIBRARY_ID, kind, name: PERSONAL_LIBRARY_NAME }
    }
    // Killed half-way, it must not leave an empty library.
    const library = createLibrary({
      name: cutText(`${name} (restored)`.trim(), MAX_LIBRARY_NAME),
    })
    yield* replaceInSteps(db, bundle, library.id)
    return { libraryId: library.id, kind, name: library.name }
  })
}
