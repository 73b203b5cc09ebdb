import type { LibraryVariable, ListedVariable } from '../../shared/schemas/variables.ts'
import { PROMPT_KIND_LABELS, PROMPT_KIND_WORDS } from '../../shared/text/categories.ts'
import type { VariableUsage } from '../../shared/text/variableUsage.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { FieldError } from '../foundation/controls/FieldError.tsx'
import { useLibraries } from '../foundation/state/useLibraries.tsx'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { useAnswer } from '../foundation/useAnswer.ts'
import { useLastShown } from '../foundation/useLastShown.ts'
import { ArchivedBadge } from '../library/ItemBadges.tsx'
import { LibraryBadge } from '../library/LibraryBadge.tsx'
import { UsedByFrame, UserButton } from '../library/usedBy/UsedByFrame.tsx'
import { InOtherValues } from './InOtherValues.tsx'

interface VariableUsedByDialogProps {
  /** Null while the dialog is closed. */
  variable: LibraryVariable | null
  onClose: () => void
}

/** Names all that uses a variable, and leads there. */
export function VariableUsedByDialog({ variable, onClose }: VariableUsedByDialogProps) {
  const { openSearchTarget } = useNavigation()
  const { shown, round } = useLastShown(variable)
  if (!shown) return null

  function open({ entityType, id, name, archived }: VariableUsage) {
    onClose()
    openSearchTarget(archived ? { kind: 'archived', name } : { kind: entityType, id })
  }
  return (
    <UsedByFrame
      open={variable !== null}
      name={shown.name}
      description={
        <>
          Blocks, prompts and documents that use <code>{`{{${shown.name}}}`}</code>. Archived ones
          are marked.
        </>
      }
      onClose={onClose}
    >
      <Uses key={round} variableId={shown.id} onOpen={open} />
      <InOtherValues variable={shown} />
    </UsedByFrame>
  )
}

interface UsesProps {
  variableId: string
  onOpen: (use: VariableUsage) => void
}

function Uses({ variableId, onOpen }: UsesProps) {
  const { answer: variable, problem } = useAnswer(
    () => apiClient.variables.get(variableId),
    [variableId],
  )
  if (problem) {
    return <FieldError>Couldn’t load where this variable is used. Try again.</FieldError>
  }
  if (!variable) return <p className="text-text-3">Loading…</p>
  if (variable.usedBy.length === 0) return <p>No blocks or prompts use this variable.</p>
  return groupsOf(variable)
    .filter(({ uses }) => uses.length > 0)
    .map(({ title, uses }) => (
      <section key={title}>
        <h3 className="text-caption font-medium text-text-3">
          {title} ({uses.length})
        </h3>
        <ul className="mt-1 flex flex-col gap-0.5">
          {uses.map((use) => (
            <li key={use.id}>
              <Use use={use} homeId={variable.libraryId} onOpen={() => onOpen(use)} />
            </li>
          ))}
        </ul>
      </section>
    ))
}

function groupsOf({ usedBy }: ListedVariable) {
  const isDocument = ({ kind }: VariableUsage) => kind === 'markdown'
  const prompts = usedBy.filter(({ entityType }) => entityType === 'prompt')
  return [
    { title: 'Blocks', uses: usedBy.filter(({ entityType }) => entityType === 'block') },
    { title: 'Prompts', uses: prompts.filter((use) => !isDocument(use)) },
    { title: 'Documents', uses: prompts.filter(isDocument) },
  ]
}

interface UseProps {
  use: VariableUsage
  /** The variable's library. */
  homeId: string
  onOpen: () => void
}

function Use({ use, homeId, onOpen }: UseProps) {
  const { libraryName } = useLibraries()
  const kind = kindLine(use)
  const blocks = use.kind === 'dynamic' ? (use.viaBlocks ?? []) : []
  return (
    <UserButton
      name={use.name}
      badges={
        <>
          {use.archived && <ArchivedBadge />}
          {use.libraryId !== homeId && <LibraryBadge name={libraryName(use.libraryId)} />}
        </>
      }
      onOpen={onOpen}
    >
      {blocks.length > 0 && (
        <span className="block text-caption wrap-anywhere text-text-3">
          Through{' '}
          {blocks
            .map((block) => block.name + (block.embedded ? ' (embedded block)' : ''))
            .join(', ')}
        </span>
      )}
      {kind && <span className="block text-caption text-text-3">{kind}</span>}
    </UserButton>
  )
}

/** A plain dynamic prompt needs no word. */
function kindLine({ kind, skill }: VariableUsage): string | undefined {
  if (!kind) return undefined
  if (skill) return PROMPT_KIND_WORDS[kind === 'dynamic' ? 'dynamicSkill' : 'staticSkill']
  return kind === 'dynamic' ? undefined : PROMPT_KIND_LABELS[kind]
}
