import { z } from 'zod'
import { GUIDE_SITE } from '../../addresses.ts'
import { SKILL_ZIP_TOOL } from './skills.ts'
import { libraryToolsFor } from './table.ts'
import { defineTool, type LibraryTool, textResult } from './tool.ts'

const GUIDE_SEARCH_TOOL = defineTool({
  name: 'search_guides',
  description: `Search the Brindlewick user guides: how to use the app, its screens, settings and features, and how to do something in it. Returns the guide sections that best match the question, each with its text and a link to the guide on ${new URL(GUIDE_SITE).host}. Use it for any question about using Brindlewick, and before telling the person how to do something in the app. It reads only the guides, never the library.`,
  input: {
    question: z
      .string()
      .min(1)
      .describe('The question about using Brindlewick, in the words the person used.'),
  },
  access: 'read',
  async run({ question }, request) {
    const query = new URLSearchParams({ question })
    const { text } = (await request(`/guides/search?${query}`)) as { text: string }
    return textResult(text)
  },
})

/** What outside AI apps get; the two last reach nothing of the library's own that is closed. */
export function mcpToolsFor(access: 'off' | 'read-only' | 'full'): LibraryTool[] {
  return [...libraryToolsFor(access), GUIDE_SEARCH_TOOL, SKILL_ZIP_TOOL]
}
