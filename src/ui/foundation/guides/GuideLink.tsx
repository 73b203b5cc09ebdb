/*
 * Draws a link to a guide, with a caption and a book icon. The caption is the caller's own text
 * or, without one, the entry for the slug in a table. Where there is a help context, a click opens
 * the guide through it; elsewhere the click is left to the link and its address.
 */
import { BookOpen } from 'lucide-react'
import { guideUrl } from '../../../shared/help/addresses.ts'
import type { GuideSlug } from '../../../shared/help/sections.ts'
import { cn } from '../controls/cn.ts'
import { OutsideLink } from '../controls/OutsideLink.tsx'
import { useHelp } from './useHelp.ts'

/**
 * A slug without an entry here has no caption unless the caller gives one: only the icon would
 * show.
 */
const GUIDE_LINK_TEXT: Partial<Record<GuideSlug, string>> = {
  'recovery-kit': 'What’s a recovery kit?',
  backups: 'How do backups work?',
  'second-pc': 'How do I add my other computer?',
  'team-libraries': 'How do team libraries work?',
  'approve-device': 'How do I approve a computer?',
  'remove-someone': 'How do I remove someone?',
  'primary-owner': 'What’s the primary owner?',
  'lost-device': 'What if I lose a computer?',
  'security-overview': 'What’s this?',
  'sync-problems': 'How do I fix sync problems?',
  'connect-ai-agent': 'How do I update my AI app?',
  'local-model': 'What’s the local model?',
}

interface GuideLinkProps {
  slug: GuideSlug
  /** A section of the guide. */
  anchor?: string | undefined
  /** The caption; many guides have one of their own. */
  children?: string | undefined
  className?: string
  /** The guide is shown now. */
  onOpened?: () => void
}

/** Leads to the guide that explains something; nothing as long as it isn't written. */
export function GuideLink({
  slug,
  anchor,
  children = GUIDE_LINK_TEXT[slug],
  className,
  onOpened,
}: GuideLinkProps) {
  const help = useHelp()
  if (!WRITTEN_GUIDES.includes(slug)) return null
  return (
    <OutsideLink
      href={guideUrl(slug, anchor)}
      data-guide={slug}
      onClick={(event) => {
        // Without the context the default action stays, and `onOpened` isn't called.
        if (!help) return
        event.preventDefault()
        // An empty or absent anchor is left out of the target. The link goes along as the origin,
        // so that the guide can show beside the dialog it stands in.
        help.openHelp({ slug, ...(anchor && { anchor }) }, event.currentTarget)
        onOpened?.()
      }}
      className={cn('inline-flex items-center gap-1 text-small font-medium', className)}
    >
      {children}
      <BookOpen aria-hidden className="size-3.5" />
    </OutsideLink>
  )
}
