import type { JSONContent } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'

const converted = new WeakMap<Node, JSONContent>()

/** The editor's own document as plain data; what hasn't changed is the same object each time. */
export function plainNode(node: Node): JSONContent {
  const known = converted.get(node)
  if (known) return known
  const { type, attrs, content, children } = node
  const plain: JSONContent = {
    type: type.name,
    attrs,
    content: node.isTextblock ? (content.toJSON() ?? []) : children.map(plainNode),
  }
  converted.set(node, plain)
  return plain
}
