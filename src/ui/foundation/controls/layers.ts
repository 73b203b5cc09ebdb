import { createContext, use, useEffect, useEffectEvent, useState } from 'react'
import { addOpenLayer, isComposing, isTopLayer, type OpenLayer } from './openLayers.ts'

/**
 * True while the window is locked, and in a screen that is hidden: all that floats above it then
 * waits, unseen, and lets go of focus, keys, pointer and screen reader.
 */
export const LayersWait = createContext(false)

/**
 * Notes a layer in the register for as long as it is open. With `onEscape`, that key is
 * the layer's alone while nothing lies above it: neither the dialog around it nor the
 * screen hears it. So a list in an editor or a key recorder can use Escape in a dialog.
 * One that only `offers` something to the field being written in gives way to Save as well.
 */
export function useOpenLayer(isOpen: boolean, onEscape?: () => void, offers = false) {
  const waits = use(LayersWait)
  const isWaiting = useEffectEvent(() => waits)
  const close = useEffectEvent(() => onEscape?.())
  const takeEscape = useEffectEvent((event: KeyboardEvent, layer: OpenLayer) => {
    if (!onEscape || event.key !== 'Escape' || isComposing(event) || !isTopLayer(layer)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    if (!event.repeat) onEscape() // held down, it closes one thing and not all
  })

  // Once for as long as it is open: the register knows the layers by their order.
  useEffect(() => {
    if (!isOpen) return
    const layer = { waits: () => isWaiting(), giveWay: offers ? () => close() : undefined }
    const remove = addOpenLayer(layer)
    const listener = (event: KeyboardEvent) => takeEscape(event, layer)
    window.addEventListener('keydown', listener, { capture: true })
    return () => {
      window.removeEventListener('keydown', listener, { capture: true })
      remove()
    }
  }, [isOpen, offers])
}

interface LayerProps {
  open?: boolean | undefined
  defaultOpen?: boolean | undefined
  onOpenChange?: ((open: boolean) => void) | undefined
  /** Whether it only offers something to the field being written in. */
  offers?: boolean | undefined
}

/** The open state of a floating control, kept by its owner or here; `waits`: open, but held back. */
export function useLayerState({ open, defaultOpen = false, onOpenChange, offers }: LayerProps) {
  const held = use(LayersWait)
  const [ownOpen, setOwnOpen] = useState(defaultOpen)
  const isOpen = open ?? ownOpen

  function changeOpen(next: boolean) {
    setOwnOpen(next)
    onOpenChange?.(next)
  }
  useOpenLayer(isOpen, () => changeOpen(false), offers)
  return { open: isOpen && !held, waits: isOpen && held, onOpenChange: changeOpen }
}
