/*
 * Renders a link to the packs page, showing only the host part of its address.
 */
import { PACKS_PAGE } from '../../shared/addresses.ts'
import { OutsideLink } from '../foundation/controls/OutsideLink.tsx'

export function MorePacksLink() {
  return (
    <OutsideLink href={PACKS_PAGE} className="font-medium">
      Find more packs on {new URL(PACKS_PAGE).host}
    </OutsideLink>
  )
}
