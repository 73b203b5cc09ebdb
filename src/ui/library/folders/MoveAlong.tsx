import type { MovePlan } from '../../../shared/schemas/itemChanges.ts'
import { counted } from '../../../shared/text/counted.ts'
import { listWords } from '../../../shared/text/listWords.ts'
import { CheckField } from '../../foundation/controls/CheckField.tsx'
import { Message } from '../../foundation/controls/Message.tsx'

/** What the person lets go along into another library. */
export interface Along {
  remarks: boolean
  variables: boolean
}

interface MoveAlongProps {
  plan: MovePlan
  along: Along
  libraryName: string
  /** Nobody else reads what goes there. */
  isPersonal: boolean
  /** The team's library that it leaves; null for the person's own. */
  leftTeam: string | null
  onChange: (along: Along) => void
}

/** What others get to read with a moved item, and what its texts need there. */
export function MoveAlong({
  plan,
  along,
  libraryName,
  isPersonal,
  leftTeam,
  onChange,
}: MoveAlongProps) {
  const remarks = isPersonal ? '' : remarksOf(plan)
  const areRead = isPersonal ? undefined : `Everyone in ${libraryName} can read the values.`
  const remarksStay =
    leftTeam === null
      ? 'They stay with you, hidden, and are back when you move it home.'
      : `They stay in ${leftTeam}, hidden, and are back when it returns there.`
  const names = plan.variables.map(({ name }) => `{{${name}}}`).join(', ')
  return (
    <>
      {remarks && (
        <CheckField
          label={`Take ${remarks} along`}
          help={along.remarks ? `Everyone in ${libraryName} can read them.` : remarksStay}
          checked={along.remarks}
          onChange={(checked) => onChange({ ...along, remarks: checked })}
        />
      )}
      {names && (
        <CheckField
          label={`Add ${plan.variables.length === 1 ? 'its variable' : 'its variables'} to ${libraryName}: ${names}`}
          help={
            along.variables
              ? areRead
              : 'Without them, copied texts show the names instead of values.'
          }
          checked={along.variables}
          onChange={(checked) => onChange({ ...along, variables: checked })}
        />
      )}
      {plan.otherValues.length > 0 && (
        <Message kind="warning" className="max-h-48 shrink-0 overflow-y-auto">
          {plan.otherValues.map(({ name, value }) => (
            <p key={name} className="line-clamp-2">
              In {libraryName}, {`{{${name}}}`}{' '}
              {value === null
                ? 'asks for its value each time.'
                : `is ${value.trim() ? `“${value}”` : 'empty'} instead.`}
            </p>
          ))}
        </Message>
      )}
    </>
  )
}

function remarksOf({ comments, outputs }: MovePlan): string {
  return listWords([
    ...(comments > 0 ? [counted(comments, 'comment')] : []),
    ...(outputs > 0 ? [counted(outputs, 'expected output')] : []),
  ])
}
