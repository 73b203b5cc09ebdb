import { TagDot } from '../foundation/controls/TagDot.tsx'

/** A tag after the dot in its colour; for a chip or a row. */
export function TagLabel({ tag }: { tag: string }) {
  return (
    <>
      <TagDot tag={tag} />
      <span dir="auto" className="truncate">
        {tag}
      </span>
    </>
  )
}
