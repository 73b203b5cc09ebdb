/*
 * Returns a function that turns a node's kind and ref into one navigation call: an item, a tag
 * search or the chat screen.
 */
import { useNavigation } from '../../foundation/state/useNavigation.tsx'
import type { GraphNode } from './graphNodes.ts'

/** Shows what a node stands for on its own screen. */
export function useOpenNode() {
  const { openItem, openSearchTarget, goToScreen } = useNavigation()
  return ({ kind, ref }: GraphNode) => {
    switch (kind) {
      case 'block':
      case 'variable':
        return openItem(kind, ref)
      case 'dynamicPrompt':
      case 'staticPrompt':
      case 'markdown':
        // The graph tells three kinds of prompt apart; navigation knows one.
        return openItem('prompt', ref)
      case 'tag':
        return void openSearchTarget({ kind: 'tag', tag: ref })
      case 'chat':
        return goToScreen('chat', { id: ref })
    }
  }
}
