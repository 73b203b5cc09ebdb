/*
 * Draws the brand mark beside a title, as the heading of both unlock forms.
 */
import { BrandMark } from '../foundation/controls/BrandMark.tsx'

export function LockHeading({ children }: { children: string }) {
  return (
    <h1 className="-ml-1 flex items-center gap-2.5 text-heading font-semibold">
      <BrandMark size={32} title="" />
      {children}
    </h1>
  )
}
