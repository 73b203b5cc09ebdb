import { Badge } from '../../../../foundation/controls/Badge.tsx'

/** Whether a text is the person's own, and whether the built-in one has changed since. */
export function Markers({ isModified, isNewer }: { isModified: boolean; isNewer: boolean }) {
  return (
    <>
      {isModified && <Badge variant="outline">Modified</Badge>}
      {isNewer && <Badge variant="outline">New default</Badge>}
    </>
  )
}
