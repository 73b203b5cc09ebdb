import { ChevronDown, ChevronRight } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { Button } from '../controls/Button.tsx'
import { SettingsBox } from './SettingsCard.tsx'
import { useSettingsFocus } from './settingsFocus.ts'
import { getSetting } from './settingsIndex.ts'

/** The rows of a pane that are marked as advanced, closed until somebody wants one of them. */
export function AdvancedSettings({ children }: { children: ReactNode }) {
  const focus = useSettingsFocus()
  const [seen, setSeen] = useState<typeof focus>(null)
  const [open, setOpen] = useState(false)
  // While it is drawn: the row is there by the time that the screen looks for it.
  if (focus !== seen) {
    setSeen(focus)
    if (focus && getSetting(focus.section).advanced) setOpen(true)
  }
  const Chevron = open ? ChevronDown : ChevronRight
  return (
    <section aria-label="Advanced">
      <Button
        variant="ghost"
        size="sm"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="-ml-2"
      >
        <Chevron aria-hidden />
        Advanced
      </Button>
      {open && (
        <div className="mt-2">
          <SettingsBox>{children}</SettingsBox>
        </div>
      )}
    </section>
  )
}
