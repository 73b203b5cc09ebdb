import type { ReactNode } from 'react'
import { Message } from '../../foundation/controls/Message.tsx'

const MAX_NAMES_LISTED = 5

/** Who uses the items, by name; the first few of them. */
export function UseWarning({ names, children }: { names: readonly string[]; children: ReactNode }) {
  const more = names.length - MAX_NAMES_LISTED
  return (
    <Message kind="warning">
      {children}
      <ul className="mt-1 list-disc pl-4">
        {names.slice(0, MAX_NAMES_LISTED).map((name, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: two prompts may have the same name
          <li key={index}>{name}</li>
        ))}
        {more > 0 && <li>and {more} more</li>}
      </ul>
    </Message>
  )
}
