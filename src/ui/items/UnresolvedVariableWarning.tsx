import { Message } from '../foundation/controls/Message.tsx'

/** Names the variables of a text that can't be filled in; nothing when all can. */
export function UnresolvedVariableWarning({ names }: { names: readonly string[] }) {
  if (names.length === 0) return null
  return (
    <Message kind="warning">
      Unresolved {names.length === 1 ? 'variable' : 'variables'}: {names.join(', ')}. Undefined
      names render literally as <code>{'{{name}}'}</code>; circular references show a placeholder
      instead.
    </Message>
  )
}
