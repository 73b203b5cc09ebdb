import type { ReactNode } from 'react'
import type { GuideSlug } from '../../../shared/help/sections.ts'
import { GuideLink } from '../../foundation/guides/GuideLink.tsx'

interface SectionProps {
  title: string
  guides?: readonly GuideSlug[]
  /** A guide with another caption, or one of its sections. */
  guide?: ReactNode
  children: ReactNode
}

export function Section({ title, guides = [], guide, children }: SectionProps) {
  return (
    <section aria-label={title} className="-mx-5 flex flex-col gap-2 border-t px-5 pt-4">
      <div className="flex flex-wrap items-center gap-x-4">
        <h3 className="mr-auto font-semibold">{title}</h3>
        {guides.map((slug) => (
          <GuideLink key={slug} slug={slug} />
        ))}
        {guide}
      </div>
      {children}
    </section>
  )
}

/** A text with its button beside it. */
export function SectionAction({ text, children }: { text: ReactNode; children: ReactNode }) {
  return (
    <div className="flex flex-wrap items-center gap-x-6 gap-y-2">
      <p className="min-w-0 flex-1 basis-64 text-text-2">{text}</p>
      {children}
    </div>
  )
}
