import type { Author, AuthorDirectory } from '../../shared/schemas/sharing.ts'

/** Stands for a computer that the directory doesn't know. */
export const SOMEONE: Author = { name: 'Someone', verified: false, thisDevice: false, pc: '' }

/** Who is behind a computer; null when an item names none. */
export function authorOf(
  directory: AuthorDirectory,
  libraryId: string,
  deviceId: string | null | undefined,
): Author | null {
  if (!deviceId) return null
  const { libraries, thisDevice } = directory
  const known = ownMember(ownMember(libraries, libraryId) ?? {}, deviceId)
  return known ?? (deviceId === thisDevice.deviceId ? thisDevice : SOMEONE)
}

/** Who has changed an item last, unless it was done on a computer of the person's own, or nobody knows. */
export function colleagueBehind(
  directory: AuthorDirectory,
  { libraryId, updatedBy }: { libraryId: string; updatedBy: string | null },
): string | null {
  const author = authorOf(directory, libraryId, updatedBy)
  const isKnown = author !== null && author !== SOMEONE && author.name !== directory.thisDevice.name
  return isKnown ? author.name : null
}

/** The latest known reset of an author's identity before a version was saved. */
export function identityResetBefore(
  { resets }: AuthorDirectory,
  libraryId: string,
  version: { authorId: string; createdAt: string },
) {
  return resets.find(
    (reset) =>
      reset.libraryId === libraryId &&
      reset.deviceIds.includes(version.authorId) &&
      reset.at <= version.createdAt,
  )
}

/** Ids come from other computers: one that is called "constructor" has no author. */
function ownMember<Value>(record: Record<string, Value>, key: string): Value | undefined {
  return Object.hasOwn(record, key) ? record[key] : undefined
}
