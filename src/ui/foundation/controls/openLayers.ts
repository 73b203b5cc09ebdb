// What lies open above the screen: dialogs, menus, lists, drags, the lock. As long as
// there is one, Escape and the shortcuts belong to it, and the screen hears nothing.

const openLayers = new Set<symbol>()

export interface OpenLayer {
  /** Whether nothing was opened above it since. */
  isTop(): boolean
  remove(): void
}

export function addOpenLayer(): OpenLayer {
  const layer = Symbol('layer')
  openLayers.add(layer)
  return {
    isTop: () => [...openLayers].at(-1) === layer,
    // The key press that closes a layer still travels on to the screen beneath: it must
    // find the layer there until every listener has run.
    remove: () => setTimeout(() => openLayers.delete(layer)),
  }
}

type KeyPress = Pick<KeyboardEvent, 'isComposing' | 'keyCode'>

/** Whether a key press is meant for an open layer or an input method, not for the screen. */
export function belongsToLayer(event: KeyPress): boolean {
  return openLayers.size > 0 || isComposing(event)
}

/** Some input methods report their keys as 229 without saying that they compose. */
export function isComposing(event: KeyPress): boolean {
  return event.isComposing || event.keyCode === 229
}
