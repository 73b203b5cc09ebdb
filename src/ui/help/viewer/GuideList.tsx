import { HelpLink } from './HelpLink.tsx'
import { useViewing } from './helpContent.ts'

/** Guides with what each is about; those that this version doesn't have are left out. */
export function GuideList({ slugs }: { slugs: readonly string[] }) {
  const { help } = useViewing()
  return (
    <ul className="mt-2 flex flex-col gap-1.5">
      {slugs.map((slug) => {
        const guide = help.guide(slug)
        return (
          guide && (
            <li key={slug}>
              <HelpLink slug={slug}>{guide.title}</HelpLink>
              {guide.description && `: ${guide.description}`}
            </li>
          )
        )
      })}
    </ul>
  )
}
