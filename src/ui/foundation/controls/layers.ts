import { createContext, use, useEffect, useEffectEvent, useState } from 'react'
import { addOpenLayer, isComposing, type OpenLayer } from './openLayers.ts'

/**
 * True while the window is locked: all that floats above the screen then waits, unseen,
 * and lets go of focus, pointer and screen reader.
 */
export const LayersWait = createContext(false)

/**
 * Notes a layer in the register for as long as it is open. With `onEscape`, that key is
 * the layer's alone while nothing lies above it: neither the dialog around it nor the
 * screen hears it. So a list in an editor or a key recorder can use Escape in a dialog.
 */
export function useOpenLayer(isOpen: boolean, onEscape?: () => void) {
  const takeEscape = useEffectEvent((event: KeyboardEvent, layer: OpenLayer) => {
    if (!onEscape || event.key !== 'Escape' || isComposing(event) || !layer.isTop()) return
    event.preventDefault()
    event.stopImmediatePropagation()
    onEscape()
  })

  // Once for as long as it is open: the register knows the layers by their order.
  useEffect(() => {
    if (!isOpen) return
    const layer = addOpenLayer()
    const listener = (event: KeyboardEvent) => takeEscape(event, layer)
    window.addEventListener('keydown', listener, { capture: true })
    return () => {
      window.removeEventListener('keydown', listener, { capture: true })
      layer.remove()
    }
  }, [isOpen])
}

interface LayerProps {
  open?: boolean | undefined
  defaultOpen?: boolean | undefined
  onOpenChange?: ((open: boolean) => void) | undefined
}

/** The open state of a floating control, kept by its owner or here; `waits`: open, but held back. */
export function useLayerState({ open, defaultOpen = false, onOpenChange }: LayerProps) {
  const held = use(LayersWait)
  const [ownOpen, setOwnOpen] = useState(defaultOpen)
  const isOpen = open ?? ownOpen

  function changeOpen(next: boolean) {
    setOwnOpen(next)
    onOpenChange?.(next)
  }
  useOpenLayer(isOpen, held ? undefined : () => changeOpen(false))
  return { open: isOpen && !held, waits: isOpen && held, onOpenChange: changeOpen }
}
