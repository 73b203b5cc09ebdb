import { Check, Lock } from 'lucide-react'
import { type FormEvent, type ReactNode, useEffect, useState } from 'react'
import type { RecoveryKit } from '../../../../shared/schemas/kits.ts'
import { apiClient } from '../../../foundation/api/apiClient.ts'
import { Badge } from '../../../foundation/controls/Badge.tsx'
import { Button } from '../../../foundation/controls/Button.tsx'
import { FieldError } from '../../../foundation/controls/FieldError.tsx'
import { Input } from '../../../foundation/controls/Input.tsx'
import { keepFocus } from '../../../foundation/controls/keepFocus.ts'
import { Label } from '../../../foundation/controls/Label.tsx'
import { Message } from '../../../foundation/controls/Message.tsx'
import { OptionSelect } from '../../../foundation/controls/OptionSelect.tsx'
import { passwordMistake } from '../../../foundation/passwordMistake.ts'
import { SettingRow } from '../../../foundation/settings/SettingRow.tsx'
import { useSettingChange } from '../../../foundation/settings/useSettingChange.ts'
import { useAppLock } from '../../../foundation/state/useAppLock.tsx'
import { useLibraries } from '../../../foundation/state/useLibraries.tsx'
import { useSettings } from '../../../foundation/state/useSettings.tsx'
import { useRequest } from '../../../foundation/useRequest.ts'
import { RecoveryKitStep } from '../../../sharing/kits/RecoveryKitStep.tsx'
import { SharingDialog } from '../../../sharing/SharingDialog.tsx'

const AUTO_LOCK = [
  { value: null, label: 'Never' },
  { value: 5, label: '5 minutes' },
  { value: 15, label: '15 minutes' },
  { value: 30, label: '30 minutes' },
  { value: 60, label: '1 hour' },
]

const DONE_MS = 2500

type Mode = 'enabling' | 'changing' | 'disabling'

const EMPTY = { current: '', password: '', again: '' }

/** The password on the window: setting, changing and removing it. */
export function AppLockRow() {
  const { settings, applyRemoteSettings } = useSettings()
  const { appLockEnabled } = settings
  const { refresh } = useLibraries()
  const [mode, setMode] = useState<Mode | null>(null)
  const [typed, setTyped] = useState(EMPTY)
  const request = useRequest()
  const { running: isBusy, problem, setProblem } = request
  /** To be saved before the lock goes on: nobody else opens it again. */
  const [kit, setKit] = useState<RecoveryKit | null>(null)
  const [done, setDone] = useDone()

  function leave() {
    setMode(null)
    setTyped(EMPTY)
    setProblem('')
  }
  function run(work: () => Promise<string | null>, otherwise: string) {
    return request.run(async () => {
      const text = await work().catch((error) => {
        setKit(null)
        throw error
      })
      if (!text) return
      leave()
      setDone(text)
    }, otherwise)
  }

  async function turnOn() {
    applyRemoteSettings(await apiClient.appLock.enable(typed.password))
    setKit(null)
    return 'App Lock enabled.'
  }
  function enable() {
    const mistake = passwordMistake(typed.password, typed.again)
    if (mistake) return setProblem(mistake)
    return run(async () => {
      const toSave = await apiClient.appLock.kit()
      if (!toSave) return turnOn()
      setKit(toSave)
      refresh().catch(() => {}) // the next look finds the new keys too
      return null
    }, 'Could not set password.')
  }
  function change() {
    if (typed.password !== typed.again) return setProblem('New passwords do not match.')
    return run(async () => {
      applyRemoteSettings(await apiClient.appLock.change(typed.password, typed.current))
      return 'Password changed.'
    }, 'Could not change password.')
  }
  function disable() {
    return run(async () => {
      applyRemoteSettings(await apiClient.appLock.disable(typed.current))
      return 'App Lock disabled.'
    }, 'Could not disable password.')
  }

  const field = (name: keyof typeof EMPTY, label: string, isFirst = false) => (
    <PasswordField
      label={label}
      value={typed[name]}
      onChange={(value) => setTyped({ ...typed, [name]: value })}
      autoFocus={isFirst}
      isWrong={name === 'again' && problem !== '' && typed.again !== typed.password}
    />
  )
  const form = { problem, isBusy, onCancel: leave }
  return (
    <SettingRow
      id="app-lock"
      control={
        appLockEnabled ? (
          <Badge>
            <Check aria-hidden />
            Password set
          </Badge>
        ) : (
          mode === null && (
            <Button variant="outline" size="sm" onClick={() => setMode('enabling')}>
              Enable App Lock
            </Button>
          )
        )
      }
    >
      {mode === 'enabling' && (
        <LockForm
          {...form}
          title="Set a password"
          action={isBusy ? 'Saving…' : 'Enable'}
          canAct={typed.password !== ''}
          onAct={enable}
        >
          {field('password', 'New password', true)}
          {field('again', 'Type it again')}
        </LockForm>
      )}
      {appLockEnabled && mode === null && <LockChoices onMode={setMode} />}
      {mode === 'changing' && (
        <LockForm
          {...form}
          title="Change password"
          note="A password is currently set. Enter a new one to replace it."
          action={isBusy ? 'Saving…' : 'Save'}
          canAct={typed.password !== '' && typed.current !== ''}
          onAct={change}
        >
          {field('current', 'Current password', true)}
          {field('password', 'New password')}
          {field('again', 'Type it again')}
        </LockForm>
      )}
      {mode === 'disabling' && (
        <LockForm
          {...form}
          title="Disable App Lock"
          note="Removing the password will let anyone with access to this machine open the app. Enter your current password to confirm."
          action={isBusy ? 'Disabling…' : 'Disable'}
          harmful
          canAct={typed.current !== ''}
          onAct={disable}
        >
          {field('current', 'Current password', true)}
        </LockForm>
      )}
      {/* Below them: it goes by itself, and would pull the buttons away from the pointer. */}
      <p role="status" className="text-text-2 not-empty:mt-2">
        {done}
      </p>
      {kit && (
        <SharingDialog title="Save your recovery kit" onClose={() => setKit(null)}>
          <RecoveryKitStep
            kit={kit}
            reason="app-lock"
            onDone={() => run(turnOn, 'Could not set password.')}
          />
        </SharingDialog>
      )}
    </SettingRow>
  )
}

function LockChoices({ onMode }: { onMode: (mode: Mode) => void }) {
  const { autoLockMinutes, externalAccess } = useSettings().settings
  const change = useSettingChange()
  const { lock } = useAppLock()
  const { identity } = useLibraries()
  const chosen = AUTO_LOCK.find(({ value }) => value === autoLockMinutes) ?? AUTO_LOCK[0]
  return (
    <div className="mt-2.5 rounded-card border p-3">
      <p className="text-text-2">
        A password is set. The app will lock on next launch and after the inactivity timer below.
        {externalAccess !== 'off' && ' Connected apps can still read your library.'}
      </p>
      {/* The first versions set it without one. */}
      {identity?.exists === false && (
        <Message kind="warning" className="mt-2.5">
          There is no recovery kit for this password: if you forget it, nothing gets you back in. To
          get a kit, disable App Lock and enable it again.
        </Message>
      )}
      <div className="mt-2.5 flex items-center gap-3">
        <Label htmlFor="auto-lock">Auto-lock after</Label>
        <OptionSelect
          id="auto-lock"
          className="h-8 w-34"
          value={chosen.value}
          options={AUTO_LOCK}
          onChange={(minutes) => change({ autoLockMinutes: minutes })}
        />
      </div>
      <div className="mt-3 flex flex-wrap gap-2">
        <Button
          variant="outline"
          size="sm"
          onClick={(event) => {
            // The focus comes back with the screen, and a second Enter would lock it again.
            event.currentTarget.closest('main')?.focus({ preventScroll: true })
            lock()
          }}
        >
          <Lock aria-hidden />
          Lock now
        </Button>
        <Button variant="outline" size="sm" onClick={() => onMode('changing')}>
          Change password
        </Button>
        <Button variant="outline" size="sm" onClick={() => onMode('disabling')}>
          Disable
        </Button>
      </div>
    </div>
  )
}

/** What the row offers once the form has gone. */
const FIRST_CONTROL = '[data-setting="app-lock"] button:not([data-info-tip])'

interface LockFormProps {
  title: string
  note?: string
  action: string
  harmful?: boolean
  canAct: boolean
  isBusy: boolean
  problem: string
  onAct: () => void
  onCancel: () => void
  children: ReactNode
}

function LockForm({ title, note, action, harmful, canAct, isBusy, ...props }: LockFormProps) {
  useEffect(() => () => keepFocus(document.querySelector(FIRST_CONTROL)), [])
  function submit(event: FormEvent) {
    event.preventDefault()
    if (canAct && !isBusy) props.onAct()
  }
  return (
    <form onSubmit={submit} className="mt-2.5 flex flex-col gap-3 rounded-card border p-3">
      <div>
        <h4 className="font-medium">{title}</h4>
        {note && <p className="text-text-3">{note}</p>}
      </div>
      {props.children}
      <FieldError>{props.problem}</FieldError>
      <div className="flex justify-end gap-2">
        <Button variant="outline" size="sm" disabled={isBusy} onClick={props.onCancel}>
          Cancel
        </Button>
        <Button
          type="submit"
          variant={harmful ? 'destructive' : 'default'}
          size="sm"
          disabled={!canAct || isBusy}
        >
          {action}
        </Button>
      </div>
    </form>
  )
}

interface PasswordFieldProps {
  label: string
  value: string
  onChange: (value: string) => void
  autoFocus: boolean
  isWrong: boolean
}

function PasswordField({ label, value, onChange, autoFocus, isWrong }: PasswordFieldProps) {
  const id = `app-lock-${label.toLowerCase().replaceAll(' ', '-')}`
  return (
    <div className="flex flex-col gap-1.5">
      <Label htmlFor={id}>{label}</Label>
      <Input
        id={id}
        type="password"
        autoComplete="off"
        autoFocus={autoFocus}
        aria-invalid={isWrong}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    </div>
  )
}

/** What was done, shown for a moment. */
function useDone() {
  const [done, setDone] = useState('')
  useEffect(() => {
    if (!done) return
    const timer = setTimeout(() => setDone(''), DONE_MS)
    return () => clearTimeout(timer)
  }, [done])
  return [done, setDone] as const
}
