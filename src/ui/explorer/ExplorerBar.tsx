/*
 * Lets the user switch between two modes and, when browsing, walk back up the folders. It holds no
 * state: every value shown and every change goes through the place object that the caller passes
 * in.
 */
import { Clock, Folder } from 'lucide-react'
import { Checkbox } from '../foundation/controls/Checkbox.tsx'
import { Segments } from '../foundation/controls/Segments.tsx'
import { Breadcrumb } from './Breadcrumb.tsx'
import type { ExplorerPlace } from './useExplorerPlace.ts'

/**
 * With `as const` the values stay the literals 'recent' and 'browse' instead of widening to
 * string, so they can be matched against the type of the place's mode.
 */
const MODES = [
  { value: 'recent', label: 'Recent', icon: <Clock aria-hidden /> },
  { value: 'browse', label: 'All Files', icon: <Folder aria-hidden /> },
] as const

/** What is listed, and the way to it. */
export function ExplorerBar({ place }: { place: ExplorerPlace }) {
  return (
    <div className="flex flex-wrap items-center gap-x-5 gap-y-1 px-5 pt-3">
      <Segments label="Show" segments={MODES} value={place.mode} onChange={place.setMode} />
      {place.mode === 'browse' && (
        <Breadcrumb folderId={place.folderId} onNavigate={place.openFolder} />
      )}
      {place.canShowFolders && (
        // biome-ignore lint/a11y/noLabelWithoutControl: the check box in it is the control
        <label
          title="Show or hide folder rows in this view"
          className="ml-auto flex items-center gap-2 text-text-2"
        >
          <Checkbox checked={place.wantsFolders} onCheckedChange={place.setWantsFolders} />
          Show folders
        </label>
      )}
    </div>
  )
}
