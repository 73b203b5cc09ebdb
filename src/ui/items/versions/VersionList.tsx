import { Message } from '../../foundation/controls/Message.tsx'
import { useShownCount } from '../../foundation/longLists/useShownCount.ts'
import type { useVersionHistory } from './useVersionHistory.ts'
import { type AnyVersion, VersionCard } from './VersionCard.tsx'
import { type TextOfVersion, VersionText } from './VersionText.tsx'

/** Finding what changed in a long paragraph takes a while. */
const FIRST_VERSIONS = 5
const MORE_VERSIONS = 2

interface VersionListProps<Version extends AnyVersion> {
  history: ReturnType<typeof useVersionHistory<Version>>
  kind: 'block' | 'prompt'
  /** Whose versions they are; a damaged one isn't what its newest version says. */
  item: { libraryId: string; unreadable?: true }
  /** After the version's name. */
  labelOf: (version: Version) => string
  textOf: (version: Version) => TextOfVersion
}

/** All versions of an item, each to be restored with one click. */
export function VersionList<Version extends AnyVersion>({
  history: { versions, problem, notice, restoring, restore },
  kind,
  item,
  labelOf,
  textOf,
}: VersionListProps<Version>) {
  const shownCount = useShownCount(versions?.length, FIRST_VERSIONS, MORE_VERSIONS)
  if (problem) return <Message kind="problem">{problem}</Message>
  if (!versions) return <p className="text-text-3">Loading…</p>
  if (versions.length === 0) return <p className="text-text-3">No versions captured yet.</p>
  function drawText(version: Version, index: number) {
    const older = versions?.slice(index + 1).find(({ unreadable }) => !unreadable)
    return <VersionText {...textOf(version)} before={older ? textOf(older).text : null} />
  }
  return (
    <div className="flex flex-col gap-2.5">
      {notice && <Message kind="info">{notice}</Message>}
      {versions.length === 1 && !item.unreadable && (
        <p className="text-text-3">
          Only one version so far — this is it, captured when the {kind} was created or last saved.
          Further saves will add more to restore from.
        </p>
      )}
      {versions.slice(0, shownCount).map((version, index) => (
        <VersionCard
          key={version.id}
          version={version}
          label={labelOf(version)}
          libraryId={item.libraryId}
          isCurrent={index === 0 && !item.unreadable}
          isRestoring={version === restoring}
          canRestore={restoring === null}
          onRestore={() => restore(version)}
        >
          {drawText(version, index)}
        </VersionCard>
      ))}
    </div>
  )
}
