// Number fields over a store that answers when the test says so.

import '../../trustedTypes.ts'
import '../../theme.css'
import { useState } from 'react'
import { createRoot } from 'react-dom/client'
import { LimitInput } from '../LimitInput.tsx'

/**
 * Both fields show the one stored value, so an accepted value from either reaches both. `sent`
 * notes a call at once, before its outcome is known.
 */
function Fields() {
  const [stored, setStored] = useState(30)
  const [sent, setSent] = useState<number[]>([])
  const [isThere, setThere] = useState(true)

  async function store(value: number) {
    setSent((all) => [...all, value])
    // Refused without waiting for the event, and `stored` stays as it was.
    if (value === 13) return false
    // Each waiting call has its own listener, so one event answers them all in the order they were
    // made, and the last value stands.
    await new Promise((resolve) => window.addEventListener('test:answer', resolve, { once: true }))
    setStored(value)
    return true
  }
  const props = { value: stored, min: 5, max: 365, onCommit: store }
  return (
    <>
      {isThere && (
        <>
          <LimitInput aria-label="While typing" {...props} />
          <LimitInput aria-label="When done" commitOnDone {...props} />
        </>
      )}
      <button
        type="button"
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => setThere(false)}
      >
        Close
      </button>
      <output>{sent.join()}</output>
    </>
  )
}

createRoot(document.getElementById('root')!).render(<Fields />)
