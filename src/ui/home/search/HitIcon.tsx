import { Folder, Variable } from 'lucide-react'
import { TagDot } from '../../foundation/controls/TagDot.tsx'
import { getBlockTypeIcon, getPromptKindIcon } from '../../library/entries/itemIcons.ts'
import type { SearchHit } from './searchHits.ts'

export function HitIcon({ hit }: { hit: SearchHit }) {
  if (hit.kind === 'tag') return <TagDot tag={hit.tag} />
  const Icon = iconOf(hit)
  return <Icon aria-hidden />
}

function iconOf(hit: Exclude<SearchHit, { kind: 'tag' }>) {
  switch (hit.kind) {
    case 'block':
      return getBlockTypeIcon(hit.block.type)
    case 'prompt':
      return getPromptKindIcon(hit.prompt)
    case 'variable':
      return Variable
    case 'folder':
      return Folder
  }
}
