import { createContext, type ReactNode, use } from 'react'
import { createPortal } from 'react-dom'

const HeaderSlot = createContext<HTMLElement | null>(null)

/** Stands around a widget's body: the place in its card's header, once that has been drawn. */
export const HeaderSlotProvider = HeaderSlot.Provider

/** Puts a part of a widget, such as its search, into the middle of its card's header. */
export function WidgetHeaderSlot({ children }: { children: ReactNode }) {
  const slot = use(HeaderSlot)
  return slot && createPortal(children, slot)
}
