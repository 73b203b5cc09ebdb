import { type FormEvent, useEffect, useRef, useState } from 'react'
import { Button } from '../foundation/controls/Button.tsx'
import { FieldError } from '../foundation/controls/FieldError.tsx'
import { Input } from '../foundation/controls/Input.tsx'
import { useOpenLayer } from '../foundation/controls/layers.ts'
import { Message } from '../foundation/controls/Message.tsx'
import { useAppLock } from '../foundation/state/useAppLock.tsx'
import { useRequest } from '../foundation/useRequest.ts'
import { KitUnlock } from './KitUnlock.tsx'
import { LockHeading } from './LockHeading.tsx'

/** Stands over everything until somebody opens it: with the password, or else with the recovery kit. */
export function LockScreen() {
  useOpenLayer(true)
  const [hasForgotten, setForgotten] = useState(false)
  return (
    // What is open behind it keeps the mouse from all that doesn't ask for it.
    <main className="pointer-events-auto fixed inset-0 z-70 flex items-center-safe justify-center overflow-y-auto bg-chrome p-5 pb-[12%]">
      {hasForgotten ? (
        <KitUnlock onBack={() => setForgotten(false)} />
      ) : (
        <PasswordUnlock onForgotten={() => setForgotten(true)} />
      )}
    </main>
  )
}

function PasswordUnlock({ onForgotten }: { onForgotten: () => void }) {
  const { attemptUnlock } = useAppLock()
  const [password, setPassword] = useState('')
  const { run, running, problem, setProblem } = useRequest('Could not verify password.')
  const keepsWindow = useKeptWindow()
  const field = useRef<HTMLInputElement>(null)

  // Also after a click on the button: the next password is typed at once.
  useEffect(() => {
    if (!running) field.current?.focus()
  }, [running])

  async function unlock() {
    if (await attemptUnlock(password)) return
    setProblem('Incorrect password.')
    setPassword('')
  }
  function submit(event: FormEvent) {
    event.preventDefault()
    if (password && !running) void run(unlock)
  }

  return (
    <form onSubmit={submit} className="flex w-85 flex-col">
      <LockHeading>Brindlewick is locked</LockHeading>
      <p className="mt-3 mb-4 text-text-3">Enter your password to unlock this session.</p>
      <Input
        type="password"
        ref={field}
        placeholder="Password"
        aria-label="App Lock password"
        autoComplete="off"
        value={password}
        onChange={(event) => setPassword(event.target.value)}
        disabled={running}
        aria-invalid={problem !== ''}
      />
      <FieldError className="mt-1.5">{problem}</FieldError>
      {keepsWindow && (
        <Message kind="warning" className="mt-3">
          Something isn’t saved or finished yet. Unlock to close Brindlewick.
        </Message>
      )}
      <Button type="submit" className="mt-3" disabled={!password || running}>
        {running ? 'Unlocking…' : 'Unlock'}
      </Button>
      <Button variant="ghost" size="sm" className="mt-2 self-center" onClick={onForgotten}>
        Forgot password?
      </Button>
    </form>
  )
}

/** Whether the window was to be closed, and stayed open for work behind the lock. */
function useKeptWindow(): boolean {
  const [isKept, setIsKept] = useState(false)
  useEffect(() => {
    // The question about it is there already, and shows after unlocking.
    const listener = (event: BeforeUnloadEvent) => setIsKept(event.defaultPrevented)
    window.addEventListener('beforeunload', listener)
    return () => window.removeEventListener('beforeunload', listener)
  }, [])
  return isKept
}
