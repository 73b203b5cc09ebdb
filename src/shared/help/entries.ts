/** One part of a guide as the search knows it: its beginning, or what stands under a heading. */
export type HelpSearchEntry = {
  slug: string
  guideTitle: string
  /** The guide's title for its beginning. */
  heading: string
  /** Empty for the guide's beginning. */
  anchor: string
  /** The heading above a sub-section. */
  parent?: string
  /** Markdown, up to the next heading. */
  text: string
  /** What people ask whom it answers: its heading, and how they say it who don't know that. */
  asked?: readonly string[]
  /** Of the guide, at its beginning only. */
  description?: string
}
