/** The guides as the application's own viewer shows them. The build makes them of Markdown. */
import type { GuideSlug } from './sections.ts'

export type HelpBundle = {
  home: { title: string; lead: string; startGuide: GuideSlug }
  sections: readonly HelpSection[]
  /** In reading order. */
  guides: readonly HelpGuide[]
  /** The words around a guide's help prompt. */
  helpPromptBox: { heading: string; intro: string; copy: string; copied: string; note: string }
}

type HelpSection = {
  id: string
  title: string
  overview: GuideSlug | null
  guides: readonly GuideSlug[]
}

export type HelpGuide = {
  slug: GuideSlug
  title: string
  description: string
  section: string
  overview: boolean
  html: string
  headings: readonly HelpHeading[]
  /** For an AI chat elsewhere; `full` brings the whole guide along. */
  helpPrompt?: { short: string; full: string }
  /** Of the guide that tells what is new. */
  release?: { version: string; draft: boolean; matched: boolean }
}

export type HelpHeading = { depth: 2 | 3; id: string; text: string }
