import { useRef } from 'react'
import { ScreenHeader } from '../foundation/controls/ScreenHeader.tsx'
import { SettingsFocusProvider } from '../foundation/settings/settingsFocus.ts'
import { getPane } from '../foundation/settings/settingsIndex.ts'
import { targetFor } from '../foundation/settings/settingsTarget.ts'
import { useKeptPlace } from '../foundation/state/KeptScroller.tsx'
import { useSettings } from '../foundation/state/useSettings.tsx'
import { PaneTabs } from './PaneTabs.tsx'
import { PANES } from './panes/panes.ts'
import { SettingsSide } from './SettingsSide.tsx'
import { useFoundRow } from './useFoundRow.ts'
import { useSettingsPlace } from './useSettingsPlace.ts'

export function SettingsScreen() {
  const { features } = useSettings().settings
  const place = useSettingsPlace()
  const { pane, tabs, tab, focus, open } = place
  const content = useRef<HTMLDivElement>(null)
  useKeptPlace(content, 'content', [pane, tab])
  useFoundRow(content, focus)

  const { label, intro } = getPane(pane)
  const Pane = PANES[pane]
  const isWide = tabs.find(({ id }) => id === tab)?.wide ?? false
  const body = (
    <div className="flex flex-col gap-6">
      <Pane tab={tab} onNavigate={open} />
    </div>
  )
  return (
    <>
      <ScreenHeader title="Settings" />
      <div className="@container min-h-0 flex-1">
        <div className="flex h-full flex-col @min-[720px]:flex-row">
          <SettingsSide
            pane={pane}
            onChoosePane={place.choosePane}
            query={place.query}
            onQueryChange={place.setQuery}
            onOpen={({ id }) => open(targetFor(id, features))}
          />
          <div
            ref={content}
            tabIndex={-1}
            className="min-h-0 min-w-0 flex-1 scrolls-5 pt-5 pb-10 outline-none @min-[720px]:scrolls-7"
          >
            <SettingsFocusProvider value={focus}>
              <div
                data-settings-pane={pane}
                className={isWide ? 'max-w-240' : 'max-w-170 @min-[720px]:max-w-156'}
              >
                <h2 className="text-heading font-semibold">{label}</h2>
                <p className="mt-0.5 mb-4 max-w-136 text-pretty text-text-3">{intro}</p>
                {tab && tabs.length > 1 ? (
                  <PaneTabs label={label} tabs={tabs} tab={tab} onChange={place.chooseTab}>
                    {body}
                  </PaneTabs>
                ) : (
                  body
                )}
              </div>
            </SettingsFocusProvider>
          </div>
        </div>
      </div>
    </>
  )
}
