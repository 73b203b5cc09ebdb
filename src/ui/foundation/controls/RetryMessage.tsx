/*
 * Builds on `Message` with the kind "problem", so its text is announced as an alert. It keeps no
 * state: it stays until the parent, told by `onRetry`, draws something else in its place.
 */
import { RotateCw } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from './Button.tsx'
import { Message } from './Message.tsx'

interface RetryMessageProps {
  onRetry: () => void
  children: ReactNode
  className?: string
}

/** Stands in place of what couldn't be read, and reads it again. */
export function RetryMessage({ onRetry, children, className }: RetryMessageProps) {
  return (
    <Message
      kind="problem"
      action={
        <Button variant="outline" size="row" onClick={onRetry}>
          <RotateCw aria-hidden />
          Try again
        </Button>
      }
      {...(className && { className })}
    >
      {children}
    </Message>
  )
}
