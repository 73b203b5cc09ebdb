import { Tabs } from 'radix-ui'
import type { ReactNode } from 'react'
import { cn } from '../foundation/controls/cn.ts'
import { SEGMENT, SEGMENTS } from '../foundation/controls/Segments.tsx'
import type { SettingsTab } from '../foundation/settings/panes.ts'

interface PaneTabsProps {
  /** Names them for screen readers. */
  label: string
  tabs: readonly SettingsTab[]
  tab: string
  onChange: (tab: string) => void
  /** What the tab shows. */
  children: ReactNode
}

export function PaneTabs({ label, tabs, tab, onChange, children }: PaneTabsProps) {
  return (
    <Tabs.Root value={tab} onValueChange={onChange}>
      <Tabs.List aria-label={label} className={cn(SEGMENTS, 'mb-5')}>
        {tabs.map(({ id, label }) => (
          <Tabs.Trigger key={id} value={id} data-settings-tab={id} className={cn(SEGMENT, 'px-3')}>
            {label}
          </Tabs.Trigger>
        ))}
      </Tabs.List>
      <Tabs.Content
        value={tab}
        tabIndex={-1}
        data-settings-tab-panel={tab}
        className="outline-none"
      >
        {children}
      </Tabs.Content>
    </Tabs.Root>
  )
}
