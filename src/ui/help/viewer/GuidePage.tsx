import '../../markdown/markdown.css'
import { ArrowUpRight } from 'lucide-react'
import { useEffect, useEffectEvent } from 'react'
import { GUIDE_SITE } from '../../../shared/addresses.ts'
import { guideWebUrl } from '../../../shared/help/addresses.ts'
import type { HelpGuide } from '../../../shared/help/bundle.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { OutsideLink } from '../../foundation/controls/OutsideLink.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { asMarkup } from '../../markdown/sanitize.ts'
import { GuideList } from './GuideList.tsx'
import { HelpLink } from './HelpLink.tsx'
import { HelpPromptBox } from './HelpPromptBox.tsx'
import { useViewing } from './helpContent.ts'

const MIN_HEADINGS_FOR_LIST = 3

export function GuidePage({ guide }: { guide: HelpGuide }) {
  const { help } = useViewing()
  useWhatsNewSeen(guide)
  const { slug, title, description, headings, overview, section, helpPrompt, release } = guide
  const parts = headings.filter(({ depth }) => depth === 2)
  const { previous, next } = help.neighbours(guide)
  const others = help.sections.find(({ id }) => id === section)?.guides ?? []
  return (
    <article>
      <h1 className="text-[22px] leading-tight font-semibold outline-none">{title}</h1>
      {description && <p className="mt-1 text-base text-text-2">{description}</p>}
      {!release && (
        <OutsideLink
          href={guideWebUrl(slug)}
          data-help-external
          className="mt-1.5 inline-flex items-center gap-1 text-small"
        >
          Open on {new URL(GUIDE_SITE).host}
          <ArrowUpRight aria-hidden className="size-3.5" />
        </OutsideLink>
      )}
      {parts.length >= MIN_HEADINGS_FOR_LIST && (
        <nav aria-label="On this page" className="mt-4 rounded-card bg-press px-3.5 py-3">
          <p className="text-caption text-text-3">On this page</p>
          <ul className="mt-1 grid gap-x-6 gap-y-0.5 @min-[640px]:grid-cols-2">
            {parts.map(({ id, text }) => (
              <li key={id}>
                <HelpLink slug={slug} anchor={id}>
                  {text}
                </HelpLink>
              </li>
            ))}
          </ul>
        </nav>
      )}
      <div
        className="markdown-text document-text guide-text mt-5 [&_:is(h2,h3)]:outline-none"
        // biome-ignore lint/security/noDangerouslySetInnerHtml: sanitized when it was read
        dangerouslySetInnerHTML={asMarkup(help.html(guide))}
      />
      {overview && others.length > 0 && (
        <section className="mt-6">
          <h2 id="guides-in-this-section" className="text-heading font-semibold">
            Guides in this section
          </h2>
          <GuideList slugs={others} />
        </section>
      )}
      {helpPrompt && <HelpPromptBox prompt={helpPrompt} />}
      <nav aria-label="More guides" className="mt-8 flex justify-between gap-4 border-t pt-4">
        {previous ? <Neighbour label="Previous" guide={previous} /> : <span />}
        {next && <Neighbour label="Next" guide={next} isNext />}
      </nav>
    </article>
  )
}

/** The notice about a new version has done its work. */
function useWhatsNewSeen({ release }: HelpGuide) {
  const { refresh } = useLibraries()
  const note = useEffectEvent(() => apiClient.notifications.whatsNewSeen().then(refresh, () => {}))
  useEffect(() => {
    if (release) void note()
  }, [release])
}

interface NeighbourProps {
  label: string
  guide: HelpGuide
  isNext?: boolean
}

function Neighbour({ label, guide, isNext = false }: NeighbourProps) {
  return (
    <HelpLink
      slug={guide.slug}
      className={`group rounded-chip ${isNext ? 'text-right' : 'text-left'}`}
    >
      <span className="block text-caption text-text-3">{label}</span>
      <span className="text-accent group-hover:underline">{guide.title}</span>
    </HelpLink>
  )
}
