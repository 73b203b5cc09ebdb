import type { JSONContent } from '@tiptap/core'

/** A document as if each part had been changed and changed back: none is written from its source. */
export function asEdited({ attrs, content, ...node }: JSONContent): JSONContent {
  const { layout, ...others } = attrs ?? {}
  return {
    ...node,
    attrs: { ...others, layout: { ...layout } },
    ...(content && { content: content.map(asEdited) }),
  }
}
