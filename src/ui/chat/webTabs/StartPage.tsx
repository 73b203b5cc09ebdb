import { BookmarksEditor } from '../../web/BookmarksEditor.tsx'
import { WebHistoryList } from './history/WebHistoryList.tsx'

interface StartPageProps {
  isActive: boolean
  onOpen: (url: string) => void
}

/** What a new tab shows until it has an address. */
export function StartPage({ isActive, onOpen }: StartPageProps) {
  return (
    <div className="absolute inset-0 scrolls-5 py-5">
      <section aria-label="Bookmarks">
        <h2 className="font-semibold">Bookmarks</h2>
        <p className="mb-2 text-text-3">Open a site, or type an address above.</p>
        <BookmarksEditor onOpen={onOpen} />
      </section>
      <WebHistoryList isActive={isActive} onOpen={onOpen} />
    </div>
  )
}
