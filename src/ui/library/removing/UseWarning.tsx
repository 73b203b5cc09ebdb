import type { ReactNode } from 'react'
import { Message } from '../../foundation/controls/Message.tsx'
import type { UsersLeft } from '../entries/usedBy.ts'

const MAX_NAMES_LISTED = 5

/** Below the sentences of a question before a deletion. */
export function LossWarning({ usedByPrompts, usedBySets, usedBySkills }: UsersLeft) {
  const users = [...usedByPrompts, ...usedBySets]
  const [prompts, show] =
    users.length === 1 ? ['A prompt uses', 'shows'] : [`${users.length} prompts use`, 'show']
  const skills =
    usedBySkills.length === 1 ? 'A Skill carries' : `${usedBySkills.length} Skills carry`
  return (
    <div className="mt-3 flex flex-col gap-2 empty:hidden">
      {users.length > 0 && (
        <UseWarning names={users}>
          {prompts} what is deleted, and {show} it as removed until it’s restored.
        </UseWarning>
      )}
      {usedBySkills.length > 0 && (
        <UseWarning names={usedBySkills}>
          {skills} what is deleted, and can’t be downloaded until it’s restored.
        </UseWarning>
      )}
    </div>
  )
}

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
