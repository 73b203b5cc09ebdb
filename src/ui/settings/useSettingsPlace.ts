import { useEffect, useState } from 'react'
import type { PaneId } from '../foundation/settings/panes.ts'
import type { SettingsFocus } from '../foundation/settings/settingsFocus.ts'
import { getSetting, visibleTabs } from '../foundation/settings/settingsIndex.ts'
import type { SettingsTarget } from '../foundation/settings/settingsTarget.ts'
import { useKeptState } from '../foundation/state/useKept.ts'
import { useScreenGuard, useScreenRequest } from '../foundation/state/useScreen.ts'
import { useSettings } from '../foundation/state/useSettings.tsx'

/** The tab last chosen in each pane; kept until the window closes. */
let lastTabs: ReadonlyMap<PaneId, string> = new Map()

/** What Settings shows: a pane and its tab, the row that the person was led to, and the search. */
export function useSettingsPlace() {
  const { features } = useSettings().settings
  const guard = useScreenGuard()
  const [pane, setPane] = useKeptState<PaneId>('pane', () => 'general')
  const [chosenTabs, setChosenTabs] = useState(lastTabs)
  const [focus, setFocus] = useState<SettingsFocus | null>(null)
  const [query, setQuery] = useKeptState('search', () => '')
  useEffect(() => {
    lastTabs = chosenTabs
  }, [chosenTabs])

  function setTab(tab: string) {
    setChosenTabs((tabs) => new Map(tabs).set(pane, tab))
  }

  function show(target: SettingsTarget) {
    const { pane, section } = target
    const tab = section && getSetting(section).tab
    setPane(pane)
    // Also while its feature hides the tab: there it opens once the feature is on.
    if (tab) setChosenTabs((tabs) => new Map(tabs).set(pane, tab))
    setFocus(section ? { ...target, section } : null)
    setQuery('')
  }

  // Before anything is drawn, so that the first sight is the right one.
  const request = useScreenRequest('settings')
  const [answered, setAnswered] = useState<SettingsTarget>()
  if (request && request !== answered) {
    setAnswered(request)
    show(request)
  }

  const tabs = visibleTabs(pane, features)
  const tab = tabs.find(({ id }) => id === chosenTabs.get(pane)) ?? tabs[0]
  return {
    pane,
    tabs,
    tab: tab?.id ?? null,
    focus,
    query,
    setQuery,
    // What they take away may hold text that isn't saved.
    open: (target: SettingsTarget) => guard(() => show(target)),
    choosePane: (pane: PaneId) => guard(() => show({ pane })),
    chooseTab: (tab: string) => guard(() => setTab(tab)),
  }
}
