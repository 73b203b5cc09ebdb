import { Keyboard, RotateCcw } from 'lucide-react'
import { useState } from 'react'
import {
  displayCombo,
  effectiveCombo,
  findComboOwner,
  isShortcutVisible,
  SHORTCUT_DEFS,
  type ShortcutId,
} from '../../../../../shared/settings/shortcuts.ts'
import { Button } from '../../../../foundation/controls/Button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
  DialogTrigger,
} from '../../../../foundation/controls/Dialog.tsx'
import { FieldError } from '../../../../foundation/controls/FieldError.tsx'
import { IconButton } from '../../../../foundation/controls/IconButton.tsx'
import { focusBefore } from '../../../../foundation/controls/keepFocus.ts'
import { isMac } from '../../../../foundation/platform.ts'
import { useSettingChange } from '../../../../foundation/settings/useSettingChange.ts'
import { useSettings } from '../../../../foundation/state/useSettings.tsx'
import { ShortcutRecorder } from './ShortcutRecorder.tsx'

const CATEGORIES = ['Navigation', 'Actions', 'Editing'] as const

/** The button that opens it, too. */
export function ShortcutsDialog() {
  const { customShortcuts, features } = useSettings().settings
  const change = useSettingChange()
  const [conflict, setConflict] = useState('')
  const visible = SHORTCUT_DEFS.filter(({ id }) => isShortcutVisible(id, features))

  function record(id: ShortcutId, combo: string) {
    setConflict('')
    change(({ customShortcuts }) => {
      const owner = findComboOwner(combo, customShortcuts, id)
      if (!owner) return { customShortcuts: { ...customShortcuts, [id]: combo } }
      setConflict(`"${displayCombo(combo, isMac)}" is already used by ${owner.label}.`)
      return {}
    })
  }

  function reset(id: ShortcutId) {
    change(({ customShortcuts: { [id]: _, ...others } }) => ({ customShortcuts: others }))
  }

  function resetAll() {
    setConflict('')
    change({ customShortcuts: {} })
  }

  return (
    <Dialog onOpenChange={() => setConflict('')}>
      <DialogTrigger asChild>
        <Button variant="outline" size="sm">
          <Keyboard aria-hidden />
          Customize…
        </Button>
      </DialogTrigger>
      <DialogContent className="max-h-[80dvh]">
        <DialogHeader>
          <DialogTitle>Keyboard shortcuts</DialogTitle>
          <DialogDescription>
            Click a shortcut to change it. Works anywhere in the app.
          </DialogDescription>
          <FieldError>{conflict}</FieldError>
        </DialogHeader>
        {CATEGORIES.map((category) => (
          <section key={category} aria-label={category}>
            <h3 className="mb-1 text-caption font-medium text-text-3">{category}</h3>
            <ul>
              {visible
                .filter((def) => def.category === category)
                .map(({ id, label, allowWhileEditing }) => (
                  <li key={id} className="flex h-8.5 items-center gap-1.5">
                    <span id={`shortcut-${id}`} className="mr-auto">
                      {label}
                    </span>
                    <ShortcutRecorder
                      labelledBy={`shortcut-${id}`}
                      combo={effectiveCombo(id, customShortcuts)}
                      whileEditing={allowWhileEditing}
                      onRecord={(combo) => record(id, combo)}
                    />
                    <span className="w-7">
                      {Object.hasOwn(customShortcuts, id) && (
                        <IconButton
                          label={`Reset ${label} to default`}
                          hint="Reset to default"
                          size="icon-row"
                          onClick={(event) => {
                            focusBefore(event.currentTarget)
                            reset(id)
                          }}
                        >
                          <RotateCcw aria-hidden />
                        </IconButton>
                      )}
                    </span>
                  </li>
                ))}
            </ul>
          </section>
        ))}
        {Object.keys(customShortcuts).length > 0 && (
          <Button
            variant="outline"
            size="sm"
            className="self-start"
            onClick={(event) => {
              focusBefore(event.currentTarget)
              resetAll()
            }}
          >
            Reset all to defaults
          </Button>
        )}
      </DialogContent>
    </Dialog>
  )
}
