import type { KeyboardEvent } from 'react'
import { isComposing } from '../foundation/controls/openLayers.ts'
import { SearchInput } from '../foundation/controls/SearchInput.tsx'
import type { PaneId } from '../foundation/settings/panes.ts'
import { searchSettings } from '../foundation/settings/searchSettings.ts'
import type { Setting } from '../foundation/settings/settingsIndex.ts'
import { FOCUS_SEARCH_INPUT_ID } from '../foundation/state/screens.ts'
import { PaneList, PaneMenu } from './PaneNavigation.tsx'
import { SettingsResults } from './SettingsResults.tsx'

interface SettingsSideProps {
  pane: PaneId
  onChoosePane: (pane: PaneId) => void
  query: string
  onQueryChange: (query: string) => void
  onOpen: (setting: Setting) => void
}

/** The search, and below it what it found, or else the panes. */
export function SettingsSide({
  pane,
  onChoosePane,
  query,
  onQueryChange,
  onOpen,
}: SettingsSideProps) {
  const isSearching = query.trim() !== ''
  const results = searchSettings(query)

  function answerKey(event: KeyboardEvent<HTMLInputElement>) {
    if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return
    // The focus moves to the setting's control, which the same key would press.
    event.preventDefault()
    if (results[0]) onOpen(results[0])
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the field and the results in it have the focus
    <div
      onKeyDown={isSearching ? walkResults : undefined}
      className="flex max-h-1/2 shrink-0 flex-wrap gap-x-2 gap-y-3 overflow-y-auto border-b px-5 py-3 @min-[720px]:max-h-none @min-[720px]:w-58 @min-[720px]:flex-col @min-[720px]:flex-nowrap @min-[720px]:border-r @min-[720px]:border-b-0 @min-[720px]:px-2.5"
    >
      <SearchInput
        id={FOCUS_SEARCH_INPUT_ID}
        placeholder="Search settings"
        aria-label="Search settings"
        autoComplete="off"
        spellCheck={false}
        value={query}
        onChange={onQueryChange}
        onKeyDown={answerKey}
        containerClassName="w-56 shrink-0 @min-[720px]:w-full"
        className="h-8"
      />
      {isSearching ? (
        <div className="w-full">
          <SettingsResults query={query.trim()} results={results} onOpen={onOpen} />
        </div>
      ) : (
        <>
          <PaneList current={pane} onChoose={onChoosePane} className="hidden @min-[720px]:block" />
          <PaneMenu current={pane} onChoose={onChoosePane} className="flex-1 @min-[720px]:hidden" />
        </>
      )}
    </div>
  )
}

/** The arrow keys go from the field through the results, and back. */
function walkResults(event: KeyboardEvent<HTMLElement>) {
  const step = event.key === 'ArrowDown' ? 1 : event.key === 'ArrowUp' ? -1 : 0
  if (step === 0 || isComposing(event.nativeEvent)) return
  event.preventDefault()
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>('input, li button')]
  stops[stops.indexOf(event.target as HTMLElement) + step]?.focus()
}
