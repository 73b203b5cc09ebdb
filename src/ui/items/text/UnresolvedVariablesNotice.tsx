import { Plus } from 'lucide-react'
import { readingKey } from '../../../shared/text/readingKey.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { Message } from '../../foundation/controls/Message.tsx'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useNavigation } from '../../foundation/state/useNavigation.tsx'
import { useIsWriting } from '../../foundation/state/useScreen.ts'

interface UnresolvedVariablesNoticeProps {
  names: readonly string[]
  /** Whose variables the text uses. */
  libraryId: string
}

/** Names the variables of a text that can't be filled in; nothing when all can. */
export function UnresolvedVariablesNotice(props: UnresolvedVariablesNoticeProps) {
  return props.names.length > 0 && <Notice {...props} />
}

function Notice({ names, libraryId }: UnresolvedVariablesNoticeProps) {
  const { guardCurrentScreen, goToScreen } = useNavigation()
  const creatable = useCreatable(names, libraryId)
  const create = (name: string) =>
    guardCurrentScreen(() => goToScreen('variables', { create: { name, libraryId } }))
  return (
    <Message
      kind="warning"
      action={
        creatable.length > 0 &&
        creatable.map((name) => (
          <Button
            key={name}
            variant="outline"
            size="row"
            title={name}
            onClick={() => create(name)}
            className="max-w-full"
          >
            <Plus aria-hidden />
            <span dir="auto" className="truncate">
              Create variable “{name}”
            </span>
          </Button>
        ))
      }
    >
      Unresolved {names.length === 1 ? 'variable' : 'variables'}: {names.join(', ')}. Undefined
      names render literally as <code>{'{{name}}'}</code>; circular references show a placeholder
      instead.
    </Message>
  )
}

/**
 * Those that aren't there; a variable that only goes round in a circle is. None while something is being
 * written here: the way to the new variable would cost it.
 */
function useCreatable(names: readonly string[], libraryId: string): readonly string[] {
  const { variables } = useAppData()
  const { screens } = useNavigation()
  const isWriting = useIsWriting()
  if (isWriting || !screens.some(({ id }) => id === 'variables')) return []
  const own = variables.filter((variable) => variable.libraryId === libraryId)
  const known = new Set(own.map(({ name }) => readingKey(name)))
  return names.filter((name) => !known.has(readingKey(name)))
}
