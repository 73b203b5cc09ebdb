import { type FocusEvent, type KeyboardEvent, useState } from 'react'
import { Input } from '../../foundation/controls/Input.tsx'
import { isComposing } from '../../foundation/controls/openLayers.ts'
import { normalizeAddress } from '../../web/normalizeAddress.ts'

interface AddressFieldProps {
  /** The address of the page now shown; empty on a new tab. */
  url: string
  takesFocus: boolean
  problem: string
  onProblem: (problem: string) => void
  onGo: (url: string) => void
}

export function AddressField({ url, takesFocus, problem, onProblem, onGo }: AddressFieldProps) {
  /** Null while nobody writes in it. */
  const [typed, setTyped] = useState<string | null>(null)

  function answerKey(event: KeyboardEvent<HTMLInputElement>) {
    if (isComposing(event.nativeEvent)) return
    if (event.key === 'Escape') {
      event.stopPropagation()
      event.currentTarget.blur()
    } else if (event.key === 'Enter') {
      const address = normalizeAddress(typed ?? url)
      onProblem(address.problem ?? '')
      if (!address.url) return
      event.currentTarget.blur()
      onGo(address.url)
    }
  }
  function leave(event: FocusEvent<HTMLInputElement>) {
    // The person is in another window, perhaps to look up the address.
    if (document.activeElement === event.target) return
    setTyped(null)
    onProblem('')
  }

  return (
    <Input
      aria-label="Address"
      aria-invalid={problem !== ''}
      autoFocus={takesFocus}
      autoComplete="off"
      spellCheck={false}
      value={typed ?? url}
      onFocus={(event) => {
        if (typed !== null) return
        setTyped(url)
        event.target.select()
      }}
      onBlur={leave}
      onChange={(event) => {
        setTyped(event.target.value)
        onProblem('')
      }}
      onKeyDown={answerKey}
      className="h-8"
    />
  )
}
