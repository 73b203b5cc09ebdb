/*
 * Shows who created, edited or commented on something, looking the stored author ids up among the
 * authors known for its library. The three exported components share `AuthorName`, which adds the
 * tick and the AI app remark, and differ in what they do when no author is found: one shows
 * nothing, one keeps only the AI app remark, and one falls back to a general name.
 */
import {
  type BlockVersion,
  type LibraryFields,
  type Note,
  PERSONAL_LIBRARY_ID,
} from '../../shared/items.ts'
import type { Author } from '../../shared/schemas/sharing.ts'
import { Badge } from '../foundation/controls/Badge.tsx'
import { dateLabel } from '../foundation/dates.ts'
import { useLibraries } from '../foundation/state/useLibraries.tsx'
import { authorOf, identityResetBefore, SOMEONE } from './authors.ts'

const VERIFIED_TITLE =
  'Every edit is signed and checked. ✓ means this computer is proven to be theirs.'

function AuthorName({ author, viaAiApp = false }: { author: Author; viaAiApp?: boolean }) {
  return (
    <>
      <span className="text-text">{author.name}</span>
      {author.verified && (
        <span role="img" aria-label="verified" title={VERIFIED_TITLE} className="ml-0.5">
          ✓
        </span>
      )}
      {viaAiApp && ' via AI app'}
    </>
  )
}

/** Who made an item and who changed it last; a personal one needs no names. */
export function ItemAuthors({ item }: { item: LibraryFields & { libraryId: string } }) {
  const { authors } = useLibraries()
  if (item.libraryId === PERSONAL_LIBRARY_ID) return null
  const creator = authorOf(authors, item.libraryId, item.createdBy)
  const editor = authorOf(authors, item.libraryId, item.updatedBy)
  // Either name may be missing by itself; the line is then drawn with the other alone, without the
  // dot between them.
  if (!creator && !editor) return null
  return (
    <p title={VERIFIED_TITLE} className="text-caption text-text-3">
      {creator && (
        <>
          Created by <AuthorName author={creator} viaAiApp={item.createdViaAiApp} />
        </>
      )}
      {creator && editor && ' · '}
      {editor && (
        <>
          Last edited by <AuthorName author={editor} viaAiApp={item.updatedViaAiApp} />
        </>
      )}
    </p>
  )
}

interface VersionAuthorProps {
  libraryId: string
  version: Pick<BlockVersion, 'authorId' | 'viaAiApp' | 'createdAt'>
}

export function VersionAuthor({ libraryId, version }: VersionAuthorProps) {
  const { authors, hasTeamLibraries } = useLibraries()
  const { authorId, viaAiApp, createdAt } = version
  const author = authorOf(authors, libraryId, authorId)
  // Without a name to show, or without team libraries, only the AI app remark is left, and nothing
  // at all if the version wasn't saved that way. Past this point `authorId` is known to be set,
  // which the lookup below relies on.
  if (!authorId || !author || !hasTeamLibraries) {
    return viaAiApp && <p className="text-caption text-text-3">via AI app</p>
  }
  // Looked up with the version's own date, so that the badge depends on when this version was
  // saved and can differ between versions by the same author.
  const reset = identityResetBefore(authors, libraryId, { authorId, createdAt })
  return (
    <p className="text-caption text-text-3">
      Edited by <AuthorName author={author} viaAiApp={viaAiApp} />
      {author.pc && ` on ${author.pc}`}
      {reset && (
        <Badge variant="secondary" className="ml-1.5">
          Identity reset on {dateLabel(reset.at)}
        </Badge>
      )}
    </p>
  )
}

/** In a team library a comment belongs to the member who saved it last. */
export function CommentAuthor({ libraryId, note }: { libraryId: string; note: Note }) {
  const { authors } = useLibraries()
  // A personal note carries its author as plain text, which may be missing; elsewhere the name is
  // looked up by the id of whoever saved the note last.
  if (libraryId === PERSONAL_LIBRARY_ID) {
    return <span className="font-medium text-text">{note.author ?? 'Anonymous'}</span>
  }
  return <AuthorName author={authorOf(authors, libraryId, note.updatedBy) ?? SOMEONE} />
}
