// What lies open above the screen: dialogs, menus, lists, drags, the lock. As long as
// there is one, Escape and the shortcuts belong to it, and the screen hears nothing.

export interface OpenLayer {
  /** Whether it is unseen for now, as is all that it lies above: then it takes no keys. */
  waits: () => boolean
  /** For a list that only offers something to the field being written in: it gives way to Save. */
  giveWay?: (() => void) | undefined
}

const openLayers = new Set<OpenLayer>()
/** What closed the last one. A key press still travels on to the screen beneath. */
let closingEvent: Event | undefined

const layersInSight = () => [...openLayers].filter((layer) => !layer.waits())

/** Gives what removes it. */
export function addOpenLayer(layer: OpenLayer): () => void {
  openLayers.add(layer)
  return () => {
    openLayers.delete(layer)
    // The press that saves may have taken what was typed, and so closed what was offered for it.
    if (!layer.giveWay) closingEvent = globalThis.event
  }
}

/** Whether nothing was opened above it since. */
export function isTopLayer(layer: OpenLayer): boolean {
  return layersInSight().at(-1) === layer
}

export function isLayerOpen(): boolean {
  return layersInSight().length > 0
}

/** Whether a key press is meant for something above the screen, and not for the screen. */
export function belongsToLayer(event: Event): boolean {
  return isLayerOpen() || event === closingEvent
}

/** Closes what gives way to Save, if that is all there is above the screen. */
export function closeOffers() {
  const layers = layersInSight()
  if (!layers.every(({ giveWay }) => giveWay)) return
  for (const layer of layers) {
    openLayers.delete(layer)
    layer.giveWay?.()
  }
}

type KeyPress = Pick<KeyboardEvent, 'isComposing' | 'keyCode'>

/** Some input methods report their keys as 229 without saying that they compose. */
export function isComposing(event: KeyPress): boolean {
  return event.isComposing || event.keyCode === 229
}
