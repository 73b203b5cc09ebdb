/*
 * Lists the bookmarks and lets people open, rename, remove and add them. A single `openForm` says
 * which form is shown, so there is one at most: a rename form takes the place of its row, the add
 * form that of the button below. Changes go through one `run`, whose result tells a form whether
 * to close and whose problem is shown at the end. Closing a form remembers which it was, so that
 * the button which comes back in its place can take the focus.
 */
import { Pencil, Plus, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { MAX_WEB_BOOKMARKS } from '../../shared/web/webTabs.ts'
import { announce } from '../foundation/announce.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { FieldError } from '../foundation/controls/FieldError.tsx'
import { IconButton } from '../foundation/controls/IconButton.tsx'
import { focusBefore } from '../foundation/controls/keepFocus.ts'
import { QUIET } from '../foundation/table/quiet.ts'
import { useRequest } from '../foundation/useRequest.ts'
import { AddForm, RenameForm } from './BookmarkForms.tsx'
import { useBookmarks } from './useBookmarks.ts'
import { WebPageRow } from './WebPageRow.tsx'

interface BookmarksEditorProps {
  /** Without it, the bookmarks are only there to be changed. */
  onOpen?: (url: string) => void
}

export function BookmarksEditor({ onOpen }: BookmarksEditorProps) {
  const { bookmarks, add, rename, remove } = useBookmarks()
  /** Whose form is open: a bookmark's id, or `NEW`. */
  const [openForm, setOpenForm] = useState<string | null>(null)
  /** The focus goes back to what had opened it. */
  const [closedForm, setClosedForm] = useState<string | null>(null)
  /** What was typed for a new one stays for the next time when the form is closed. */
  const [added, setAdded] = useState({ address: '', title: '' })
  // The error isn't passed on: whatever went wrong, the same text is shown.
  const { run, problem } = useRequest(() => "Your bookmarks couldn't be saved. Try again.")

  function closeForm() {
    // `openForm` is still the value of this render, so the id is kept although the next line
    // clears it. After the form of bookmark `b1` closes, its Rename button mounts with `autoFocus`
    // set and takes the focus. React acts on `autoFocus` only at mounting, so buttons that merely
    // render again don't grab it. Before any form was closed this is null, and nothing takes the
    // focus.
    setClosedForm(openForm)
    setOpenForm(null)
  }
  return (
    <div className="@container flex flex-col items-start gap-1">
      {bookmarks.length === 0 ? (
        <p className="text-text-3">No bookmarks yet. Add a site below.</p>
      ) : (
        <ul
          aria-label="Bookmarks"
          className="-mx-2 grid w-[calc(100%+1rem)] grid-cols-1 gap-x-4 @min-[480px]:grid-cols-2"
        >
          {bookmarks.map((bookmark) => (
            <li key={bookmark.id} className="min-w-0">
              {bookmark.id === openForm ? (
                <RenameForm
                  bookmark={bookmark}
                  onSave={(title) => run(() => rename(bookmark, title))}
                  onClose={closeForm}
                />
              ) : (
                <WebPageRow
                  title={bookmark.title}
                  line={shortAddress(bookmark.url)}
                  url={bookmark.url}
                  onOpen={onOpen}
                >
                  <span className={`flex ${QUIET}`}>
                    <IconButton
                      label={`Rename ${bookmark.title}`}
                      hint="Rename"
                      size="icon-row"
                      autoFocus={closedForm === bookmark.id}
                      onClick={() => setOpenForm(bookmark.id)}
                    >
                      <Pencil aria-hidden />
                    </IconButton>
                    <IconButton
                      label={`Remove ${bookmark.title}`}
                      hint="Remove"
                      size="icon-row"
                      onClick={(event) => {
                        // Has to come before the removal: the focused button goes away with its
                        // row, and the focus would go with it. `currentTarget` is also set only
                        // while the event is being handled.
                        focusBefore(event.currentTarget.closest('li'))
                        // Nothing waits for the result; the row goes once `bookmarks` no longer
                        // holds it.
                        void run(() => remove(bookmark))
                      }}
                    >
                      <Trash2 aria-hidden />
                    </IconButton>
                  </span>
                </WebPageRow>
              )}
            </li>
          ))}
        </ul>
      )}
      {openForm === NEW ? (
        <AddForm
          texts={added}
          onChange={setAdded}
          onSave={(url, title) => run(() => add(url, title).then(() => announce('Bookmark added')))}
          onClose={closeForm}
        />
      ) : (
        <Button
          variant="ghost"
          size="sm"
          className="-ml-2"
          disabled={bookmarks.length >= MAX_WEB_BOOKMARKS}
          autoFocus={closedForm === NEW}
          onClick={() => setOpenForm(NEW)}
        >
          <Plus aria-hidden />
          Add bookmark
        </Button>
      )}
      <FieldError>{problem}</FieldError>
    </div>
  )
}

/**
 * Shares `openForm` and `closedForm` with the ids of bookmarks, so it has to differ from each of
 * them, and from null, which stands for no form. It may be declared below the component, because
 * it's read only on rendering.
 */
const NEW = ''

/** As people read it: without the scheme, and without a slash at its end. */
function shortAddress(url: string): string {
  return url.replace(/^https?:\/\/(www\.)?/, '').replace(/\/$/, '')
}
