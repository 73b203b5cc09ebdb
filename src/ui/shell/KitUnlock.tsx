/*
 * Draws the form that opens the app with a recovery kit and sets a new password in the same step.
 * The kit comes up from KitInputFields, the two passwords are held here, and a submit first checks
 * the passwords locally and only then sends kit and password through useAppLock. Mistakes found
 * locally and problems from the request share one error line. While the request runs, all fields
 * and buttons are disabled.
 */
import { type FormEvent, useState } from 'react'
import type { KitInput } from '../../shared/schemas/kits.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { FieldError } from '../foundation/controls/FieldError.tsx'
import { Input } from '../foundation/controls/Input.tsx'
import { Label } from '../foundation/controls/Label.tsx'
import { passwordMistake } from '../foundation/passwordMistake.ts'
import { useAppLock } from '../foundation/state/useAppLock.tsx'
import { useRequest } from '../foundation/useRequest.ts'
import { KitInputFields } from '../sharing/kits/KitInputFields.tsx'
import { LockHeading } from './LockHeading.tsx'

/** For who forgot the password: the recovery kit sets a new one. */
export function KitUnlock({ onBack }: { onBack: () => void }) {
  const { unlockWithKit } = useAppLock()
  // Null as long as there is no kit to send, which keeps the submit button disabled.
  const [kit, setKit] = useState<KitInput | null>(null)
  const [password, setPassword] = useState('')
  const [again, setAgain] = useState('')
  // Kept apart from the request's problem, because it is found before anything is sent.
  const [mistake, setMistake] = useState('')
  const { run, running, problem } = useRequest()

  function unlock(event: FormEvent) {
    // Otherwise the browser would submit the form itself and load the page again.
    event.preventDefault()
    // The same conditions that disable the button; here they also narrow the kit from null for the
    // call below.
    if (!kit || !password || running) return
    const found = passwordMistake(password, again)
    // Set even when nothing was found, so that the mistake of an earlier try goes away.
    setMistake(found)
    // An empty string means no mistake. The promise isn't waited for, since running and problem
    // tell how the request goes.
    if (!found) void run(() => unlockWithKit(kit, password))
  }

  // Both password fields come from one table of id, label, value and setter, so they can't drift
  // apart. In the error line a local mistake goes before a request's problem.
  return (
    <form onSubmit={unlock} className="flex w-95 flex-col gap-3">
      <LockHeading>Unlock with your recovery kit</LockHeading>
      <p className="text-text-3">
        Choose your recovery kit file, type its code, then choose a new password.
      </p>
      <KitInputFields onChange={setKit} disabled={running} />
      {(
        [
          ['unlock-password', 'New password', password, setPassword],
          ['unlock-again', 'Type it again', again, setAgain],
        ] as const
      ).map(([id, label, value, onChange]) => (
        <div key={id} className="flex flex-col gap-1.5">
          <Label htmlFor={id}>{label}</Label>
          <Input
            id={id}
            type="password"
            autoComplete="off"
            disabled={running}
            value={value}
            onChange={(event) => onChange(event.target.value)}
          />
        </div>
      ))}
      <FieldError>{mistake || problem}</FieldError>
      <div className="flex gap-2">
        <Button variant="ghost" disabled={running} onClick={onBack}>
          Back
        </Button>
        <Button type="submit" className="flex-1" disabled={!kit || !password || running}>
          {running ? 'Unlocking…' : 'Unlock'}
        </Button>
      </div>
      <p className="text-small text-text-3">
        No kit? Without it, nobody can open Brindlewick on this computer. Another of your computers
        still opens your library, if you use several.
      </p>
    </form>
  )
}
