/*
 * Builds complete blocks and prompts for tests out of shared defaults, so that a test spells out
 * only the fields it is about.
 */
import { type ListedBlock, type ListedPrompt, PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'

// Items for tests, which name only what matters to them.

const shared = {
  libraryId: PERSONAL_LIBRARY_ID,
  tags: [],
  folderId: null,
  archivedAt: null,
  rating: null,
  favorite: false,
  createdAt: '2026-03-01T12:00:00.000Z',
  updatedAt: '2026-03-02T12:00:00.000Z',
  teamRating: null,
  createdBy: null,
  createdViaAiApp: false,
  updatedBy: null,
  updatedViaAiApp: false,
}

/**
 * The name doubles as the id, so two blocks of one name need an id in `fields`, which is spread
 * last and wins. The default `tags` array is one and the same for all items: replace it, don't
 * change it.
 */
export function testBlock(name: string, fields: Partial<ListedBlock> = {}): ListedBlock {
  return { ...shared, id: name, name, type: 'Role', content: '', scopedToPromptId: null, ...fields }
}

export function testPrompt(name: string, fields: Partial<ListedPrompt> = {}): ListedPrompt {
  return {
    ...shared,
    id: name,
    name,
    description: '',
    promptType: 'User Prompt',
    category: '',
    kind: 'prompt',
    saveMode: 'static',
    format: 'standard',
    maxCharCount: null,
    blockRating: null,
    ...fields,
  }
}
