/** The guides, read when somebody first opens them. */
import { createContext, use } from 'react'
import type { HelpBundle, HelpGuide } from '../../../shared/help/bundle.ts'
import type { HelpSearchEntry } from '../../../shared/help/entries.ts'
import { type HelpSearch, prepareHelpSearch } from '../../../shared/help/search.ts'
import type { HelpTarget } from '../../foundation/guides/useHelp.ts'
import { doAtOnce, doInSlices } from '../../foundation/longLists/slices.ts'
import { sanitizeGuideHtml } from '../../markdown/sanitize.ts'

export interface HelpContent extends HelpBundle {
  search: HelpSearch['search']
  guide(slug: string | null): HelpGuide | undefined
  /** In reading order; undefined at the ends. */
  neighbours(guide: HelpGuide): { previous: HelpGuide | undefined; next: HelpGuide | undefined }
  /** Its page, safe to show. */
  html(guide: HelpGuide): string
}

let loading: Promise<HelpContent> | undefined

export function loadHelpContent(): Promise<HelpContent> {
  loading ??= load().catch((error) => {
    // Whoever opens Help next tries again.
    loading = undefined
    throw error
  })
  return loading
}

async function load(): Promise<HelpContent> {
  const [bundle, entries] = await Promise.all([
    readJson<HelpBundle>('/help/guides.json'),
    readJson<HelpSearchEntry[]>('/help/search.json'),
  ])
  const { guides } = bundle
  const bySlug = new Map<string | null, HelpGuide>(guides.map((guide) => [guide.slug, guide]))
  const pages = new Map<HelpGuide, string>()
  return {
    ...bundle,
    search: searchOf(entries),
    guide: (slug) => bySlug.get(slug),
    neighbours(guide) {
      const place = guides.indexOf(guide)
      return { previous: guides[place - 1], next: guides[place + 1] }
    },
    html(guide) {
      const page = pages.get(guide) ?? sanitizeGuideHtml(guide.html)
      pages.set(guide, page)
      return page
    },
  }
}

/** It is put together beside what the person reads; whoever searches before that waits for the rest. */
function searchOf(entries: readonly HelpSearchEntry[]): HelpSearch['search'] {
  const work = prepareHelpSearch(entries)
  let made: HelpSearch | undefined
  const stop = doInSlices(work, (search) => {
    made = search
  })
  return (...asked) => {
    stop()
    made ??= doAtOnce(work)
    return made.search(...asked)
  }
}

async function readJson<Content>(path: string): Promise<Content> {
  const response = await fetch(path)
  if (!response.ok) throw new Error(`${path} answered ${response.status}`)
  return response.json()
}

interface Viewing {
  help: HelpContent
  go: (target: HelpTarget) => void
}

/** For the parts of a viewer. */
export const ViewingContext = createContext<Viewing | null>(null)

export function useViewing(): Viewing {
  const viewing = use(ViewingContext)
  if (!viewing) throw new Error('useViewing must be used within HelpViewer')
  return viewing
}
