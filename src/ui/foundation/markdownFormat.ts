/** How the formatting shortcuts reach the Markdown editor that has the focus. */
export type MarkdownFormat = 'bold' | 'italic' | 'link'

/** Carries the format as its detail. */
export const MARKDOWN_FORMAT_EVENT = 'brindlewick:markdown-format'

/** Stands on the editor's element while it edits. */
export const MARKDOWN_FORMAT_ATTRIBUTE = 'data-markdown-format-editor'
