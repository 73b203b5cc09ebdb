/*
 * Reads the bookmarks from the settings and changes them there. Each change is worked out from the
 * latest list that `updateSettings` hands in, not from the rendered one, so it doesn't undo a
 * change made in between.
 */
import { cutText } from '../../shared/cutText.ts'
import {
  hostLabel,
  MAX_BOOKMARK_TITLE_LENGTH,
  sameBookmarkUrl,
  type WebBookmark,
} from '../../shared/web/webTabs.ts'
import { useSettings } from '../foundation/state/useSettings.tsx'

/** The person's bookmarks. Each change fails where it couldn't be saved. */
export function useBookmarks() {
  const { settings, updateSettings } = useSettings()
  const change = (next: (latest: readonly WebBookmark[]) => WebBookmark[]) =>
    updateSettings(({ webBookmarks }) => ({ webBookmarks: next(webBookmarks) }))
  return {
    bookmarks: settings.webBookmarks,
    add: (url: string, title: string) =>
      change((latest) => [
        ...latest,
        { id: crypto.randomUUID(), title: titleFor(url, title), url },
      ]),
    // Only the id and the address of the given bookmark count. If the id is gone by now, the list
    // keeps its content.
    rename: ({ id, url }: WebBookmark, title: string) =>
      change((latest) =>
        latest.map((it) => (it.id === id ? { ...it, title: titleFor(url, title) } : it)),
      ),
    remove: ({ id }: WebBookmark) => change((latest) => latest.filter((it) => it.id !== id)),
  }
}

/** The first bookmark of an address. */
export function bookmarkOf(bookmarks: readonly WebBookmark[], url: string) {
  return bookmarks.find((it) => sameBookmarkUrl(it.url, url))
}

function titleFor(url: string, title: string): string {
  // A blank title gives way to the label of the host. The cut comes last, so it bounds that label
  // too.
  return cutText(title.trim() || hostLabel(url), MAX_BOOKMARK_TITLE_LENGTH)
}
