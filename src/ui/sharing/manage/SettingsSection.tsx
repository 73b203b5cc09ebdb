import { type FormEvent, useState } from 'react'
import type { AiAppAccess } from '../../../shared/items.ts'
import type { LibraryPatch } from '../../../shared/schemas/libraries.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { Input } from '../../foundation/controls/Input.tsx'
import { Label } from '../../foundation/controls/Label.tsx'
import { OptionSelect } from '../../foundation/controls/OptionSelect.tsx'
import { plainNumber } from '../../foundation/typedNumber.ts'
import { Section } from './Section.tsx'
import type { ManagedLibrary } from './useManagedLibrary.ts'

const DEFAULT_CHANGES_PER_HOUR = 1000

const ACCESS: readonly { value: AiAppAccess; label: string; short: string }[] = [
  { value: 'read-only', label: 'Read only (recommended)', short: 'read only' },
  { value: 'full', label: 'Read and change', short: 'read and change' },
  { value: 'off', label: 'Nothing: AI apps can’t see it', short: 'can’t see it' },
]

/** The name of a team library, and what AI apps may do in it on every computer. */
export function SettingsSection({ managed }: { managed: ManagedLibrary }) {
  const { library, isPrimary, isBusy, signAct } = managed
  const { aiAppAccess, aiAppChangesPerHour } = library.settings
  const [name, setName] = useState(library.name)
  const [perHour, setPerHour] = useState(String(aiAppChangesPerHour ?? DEFAULT_CHANGES_PER_HOUR))
  const update = (patch: LibraryPatch) =>
    signAct(() => apiClient.libraries.update(library.id, patch))

  if (!isPrimary) {
    const access = ACCESS.find(({ value }) => value === aiAppAccess)?.short
    const limit =
      aiAppChangesPerHour === null
        ? ''
        : `, up to ${aiAppChangesPerHour.toLocaleString()} changes an hour`
    return (
      <Section title="Name and AI apps" guides={['security-overview']}>
        <p className="text-text-2">
          AI apps: {access}
          {limit}. Only the primary owner changes this.
        </p>
      </Section>
    )
  }

  const newName = name.trim()
  const canRename = newName !== '' && newName !== library.name
  const limit = Math.floor(Number(plainNumber(perHour) || Number.NaN))
  const canSaveLimit = limit >= 1 && limit !== aiAppChangesPerHour
  function rename(event: FormEvent) {
    event.preventDefault()
    if (canRename && !isBusy) void update({ name: newName })
  }
  function saveLimit(event: FormEvent) {
    event.preventDefault()
    if (!canSaveLimit || isBusy) return
    setPerHour(String(limit))
    void update({ settings: { aiAppChangesPerHour: limit } })
  }
  return (
    <Section title="Name and AI apps" guides={['security-overview']}>
      <form onSubmit={rename} className="flex flex-col gap-1.5">
        <Label htmlFor="library-name">Name</Label>
        <div className="flex gap-2">
          <Input
            id="library-name"
            autoComplete="off"
            maxLength={120}
            value={name}
            onChange={(event) => setName(event.target.value)}
          />
          <Button type="submit" variant="outline" disabled={!canRename || isBusy}>
            Rename
          </Button>
        </div>
      </form>
      <div className="flex flex-wrap gap-x-6 gap-y-3">
        <div className="flex min-w-0 flex-1 basis-56 flex-col gap-1.5">
          <Label htmlFor="library-access">What AI apps can do in {library.name}</Label>
          <OptionSelect
            id="library-access"
            value={aiAppAccess}
            options={ACCESS}
            onChange={(access) => update({ settings: { aiAppAccess: access } })}
          />
        </div>
        <form onSubmit={saveLimit} className="flex min-w-0 flex-1 basis-56 flex-col gap-1.5">
          <Label htmlFor="library-per-hour">Most changes an AI app can make per hour</Label>
          <div className="flex gap-2">
            <Input
              id="library-per-hour"
              inputMode="numeric"
              autoComplete="off"
              value={perHour}
              onChange={(event) => setPerHour(event.target.value)}
            />
            <Button type="submit" variant="outline" disabled={!canSaveLimit || isBusy}>
              Save
            </Button>
          </div>
        </form>
      </div>
      <p className="text-caption text-text-3">
        This applies on every member’s computer. Each person’s Connected apps setting still applies
        too; the stricter one wins.
        {aiAppAccess === 'off' && ' AI assist still sends a text when a member asks it to.'}
      </p>
    </Section>
  )
}
