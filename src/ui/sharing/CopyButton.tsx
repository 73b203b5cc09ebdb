import { useState } from 'react'
import { announce } from '../foundation/announce.ts'
import { Button } from '../foundation/controls/Button.tsx'

interface CopyButtonProps {
  text: string
  /** It is the next step. */
  filled?: boolean
}

/** From the first copy on it says so. */
export function CopyButton({ text, filled = false }: CopyButtonProps) {
  const [isCopied, setCopied] = useState(false)
  return (
    <Button
      variant={filled && !isCopied ? 'default' : 'outline'}
      size="sm"
      disabled={!text}
      onClick={() =>
        navigator.clipboard.writeText(text).then(
          () => {
            setCopied(true)
            announce('Copied')
          },
          () => {},
        )
      }
    >
      {isCopied ? 'Copied' : 'Copy'}
    </Button>
  )
}
