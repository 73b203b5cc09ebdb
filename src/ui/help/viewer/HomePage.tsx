import { GuideList } from './GuideList.tsx'
import { HelpLink } from './HelpLink.tsx'
import { useViewing } from './helpContent.ts'

/** Every guide, section by section; also for an address that names none. */
export function HomePage({ isMissing }: { isMissing: boolean }) {
  const { help } = useViewing()
  const { title, lead, startGuide } = help.home
  return (
    <article>
      {isMissing && (
        <p role="status" className="mb-4 rounded-card bg-press px-3 py-2">
          That guide isn’t in this version of Brindlewick. Here are all the guides.
        </p>
      )}
      <h1 className="text-[22px] leading-tight font-semibold outline-none">{title}</h1>
      <p className="mt-1 text-base text-text-2">
        {lead} <HelpLink slug={startGuide}>{help.guide(startGuide)?.title ?? 'the first'}</HelpLink>
        .
      </p>
      {help.sections.map(({ id, title, overview, guides }) => {
        const about = help.guide(overview)
        return (
          <section key={id} className="mt-6">
            <h2 className="text-heading font-semibold">
              {about ? (
                <HelpLink slug={about.slug} className="rounded-chip hover:underline">
                  {title}
                </HelpLink>
              ) : (
                title
              )}
            </h2>
            {about?.description && <p className="text-text-2">{about.description}</p>}
            <GuideList slugs={guides} />
          </section>
        )
      })}
    </article>
  )
}
