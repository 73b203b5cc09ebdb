import type { ComponentProps } from 'react'
import { GUIDE_SITE } from '../../../shared/addresses.ts'
import { guideWebUrl } from '../../../shared/help/addresses.ts'

interface HelpLinkProps extends ComponentProps<'a'> {
  /** Null for the guides' home. */
  slug: string | null
  anchor?: string
}

/** Leads to another place in the viewer, which follows it. */
export function HelpLink({ slug, anchor = '', ...props }: HelpLinkProps) {
  return (
    <a
      href={slug ? guideWebUrl(slug, anchor) : `${GUIDE_SITE}/docs`}
      data-help-slug={slug ?? ''}
      data-help-anchor={anchor}
      className="rounded-chip text-accent underline underline-offset-2"
      {...props}
    />
  )
}
