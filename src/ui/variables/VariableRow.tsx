import { Link, MessageCircleQuestion, Trash2 } from 'lucide-react'
import { cutText } from '../../shared/cutText.ts'
import { PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import type { LibraryVariable } from '../../shared/schemas/variables.ts'
import { Badge } from '../foundation/controls/Badge.tsx'
import { IconButton } from '../foundation/controls/IconButton.tsx'
import { dateLabel } from '../foundation/dates.ts'
import { useLibraries } from '../foundation/state/useLibraries.tsx'
import { NameCell, TableCell } from '../foundation/table/Table.tsx'
import { TableRow } from '../foundation/table/TableRow.tsx'
import { ActionContextMenu } from '../library/ActionContextMenu.tsx'
import { usedByLabel } from '../library/entries/usedBy.ts'
import { LibraryBadge } from '../library/LibraryBadge.tsx'
import { shownLabel, shownValue } from './variableColumns.ts'

/** Each always the same function. */
export interface VariableRowActs {
  onOpen: (id: string, byKeyboard: boolean) => void
  onShowUses: (variable: LibraryVariable) => void
  onDelete: (variable: LibraryVariable) => void
}

interface VariableRowProps extends VariableRowActs {
  variable: LibraryVariable
  useCount: number
  isOpen: boolean
}

export function VariableRow({
  variable,
  useCount,
  isOpen,
  onOpen,
  onShowUses,
  onDelete,
}: VariableRowProps) {
  const { id, name, libraryId, runtime, updatedAt } = variable
  const { libraryName } = useLibraries()
  const showUses = () => onShowUses(variable)
  const label = shownLabel(variable)
  return (
    <ActionContextMenu actions={[{ label: 'Used by', icon: Link, onSelect: showUses }]}>
      <TableRow
        rowKey={id}
        name={name}
        paneActive={isOpen}
        // The pointer counts its clicks.
        onClick={({ detail }) => onOpen(id, detail === 0)}
        actions={
          <>
            {useCount > 0 && (
              <IconButton
                label={usedByLabel(useCount, 'item')}
                size="icon-row"
                onClick={showUses}
                className="size-6"
              >
                <Link aria-hidden />
              </IconButton>
            )}
            <IconButton
              label={`Delete ${name}`}
              hint="Delete"
              size="icon-row"
              onClick={() => onDelete(variable)}
              className="size-6"
            >
              <Trash2 aria-hidden />
            </IconButton>
          </>
        }
      >
        <NameCell title={name} className="max-w-(--widest-name)">
          <span className="flex items-center gap-2">
            <button
              dir="auto"
              type="button"
              data-for-row
              tabIndex={-1}
              className="min-w-0 truncate"
            >
              <code className="font-normal">{`{{${name}}}`}</code>
            </button>
            {runtime && <AsksEachTime />}
            {/* Another library may have one of the same name. */}
            {libraryId !== PERSONAL_LIBRARY_ID && (
              <LibraryBadge name={libraryName(libraryId)} className="[&>span]:sr-only" />
            )}
          </span>
        </NameCell>
        <TableCell className="max-w-0">
          <span className="flex items-center gap-2">
            {variable.unreadable ? (
              <span dir="auto" className="truncate text-danger">
                Its value is damaged
              </span>
            ) : (
              <span dir="auto" className="truncate">
                {cutText(shownValue(variable), MOST_SHOWN)}
              </span>
            )}
            {label && <Badge variant="secondary">{label}</Badge>}
          </span>
        </TableCell>
        <TableCell>{dateLabel(updatedAt)}</TableCell>
      </TableRow>
    </ActionContextMenu>
  )
}

/** More than fits into a line. */
const MOST_SHOWN = 300

function AsksEachTime() {
  return (
    <Badge title="Asks each time" className="bg-ember-tint font-normal text-ember">
      <MessageCircleQuestion aria-hidden className="@min-[560px]:hidden" />
      <span className="@max-[560px]:sr-only">Asks each time</span>
    </Badge>
  )
}
