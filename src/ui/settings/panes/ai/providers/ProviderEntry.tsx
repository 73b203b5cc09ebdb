/*
 * Draws one provider as a list row: its name, whether it is set up, and a button that opens or
 * closes its form. The row calls useProviderSetup and passes the result down, which also lets it
 * disable the button while one of the form's actions is under way. A settings link to the section
 * named in expandFor opens the form too.
 */
import { Check } from 'lucide-react'
import { useState } from 'react'
import { AI_PROVIDERS } from '../../../../../shared/ai/providers.ts'
import { Button } from '../../../../foundation/controls/Button.tsx'
import type { SettingId } from '../../../../foundation/settings/panes.ts'
import { useSettingsFocus } from '../../../../foundation/settings/settingsFocus.ts'
import { ProviderForm } from './ProviderForm.tsx'
import { type ProviderSetup, useProviderSetup } from './useProviderSetup.ts'

interface ProviderEntryProps extends ProviderSetup {
  /** The setting whose link opens the form. */
  expandFor?: SettingId
}

/** A provider that the person sets up, and the form for it. */
export function ProviderEntry({ expandFor, ...setup }: ProviderEntryProps) {
  const { id, status } = setup
  const focus = useSettingsFocus()
  const [seen, setSeen] = useState<typeof focus>(null)
  const [isOpen, setOpen] = useState(false)
  // Compared while rendering, and remembered at once, so each new focus is handled one time and
  // the repeated render doesn't loop. After that the person can close the form without the same
  // focus opening it again.
  if (focus !== seen) {
    setSeen(focus)
    if (focus && focus.section === expandFor) setOpen(true)
  }
  // It outlasts the form: what was typed is still there when that opens again.
  const form = useProviderSetup(setup)
  const { label } = AI_PROVIDERS[id]
  const open = status.configured ? 'Edit' : 'Set up'
  return (
    <li className="py-2.5">
      <div className="flex items-center gap-3">
        <span className="font-medium">{label}</span>
        {status.configured ? (
          <span className="flex flex-1 items-center gap-1 text-small text-accent">
            <Check aria-hidden className="size-3.5" />
            Set up
          </span>
        ) : (
          <span className="flex-1 text-small text-text-3">Not set up</span>
        )}
        <Button
          variant="outline"
          size="sm"
          aria-expanded={isOpen}
          aria-label={`${isOpen ? 'Close' : open} ${label}`}
          disabled={form.busy !== null}
          onClick={() => setOpen(!isOpen)}
        >
          {isOpen ? 'Close' : open}
        </Button>
      </div>
      {isOpen && <ProviderForm id={id} status={status} form={form} />}
    </li>
  )
}
