/** The person's own blocks, sent along as examples of how they write. */
import { compareCodeUnits } from '../../compareCodeUnits.ts'
import { cutText } from '../../cutText.ts'
import { type Block, PERSONAL_LIBRARY_ID } from '../../items.ts'
import { writtenText } from '../../markdown/writtenText.ts'
import { isPackTag } from '../../packs.ts'
import { stripComments } from '../../text/comments.ts'
import type { AiInstructionSet } from '../instructions/instructionSet.ts'

export type OwnExample = { name: string; text: string }

type Candidate = Pick<
  Block,
  | 'id'
  | 'libraryId'
  | 'type'
  | 'name'
  | 'content'
  | 'tags'
  | 'archivedAt'
  | 'scopedToPromptId'
  | 'updatedAt'
>

type Choice = {
  blockType: string
  /** The block that is being edited: no example for itself. */
  editingId?: string | null
  libraryId?: string | null
}

/** The latest blocks of the same type; what came with a pack shows nobody's style. */
export function chooseOwnExamples(
  { ownExamples }: AiInstructionSet,
  candidates: readonly Candidate[],
  choice: Choice,
): OwnExample[] {
  const type = choice.blockType.trim()
  if (!ownExamples.enabled || type === '') return []
  const libraryId = choice.libraryId ?? PERSONAL_LIBRARY_ID
  const latest = candidates
    .filter(
      (block) =>
        block.libraryId === libraryId &&
        block.type.trim() === type &&
        block.id !== choice.editingId &&
        !block.archivedAt &&
        !block.scopedToPromptId &&
        !block.tags.some(isPackTag),
    )
    .sort((a, b) => compareCodeUnits(b.updatedAt, a.updatedAt) || compareCodeUnits(a.id, b.id))
  const examples: OwnExample[] = []
  for (const { name, content } of latest) {
    if (examples.length === ownExamples.count) break
    // A hidden comment is a note of the person's own, and no part of how the block reads.
    const text = writtenText(stripComments(content))
    if (text.trim() === '') continue
    examples.push({
      name: name.trim() || 'Untitled block',
      text: truncateOwnExample(text, ownExamples.maxChars),
    })
  }
  return examples
}

/** Cuts a long example where it does least harm: after a sentence or a line, else after a word. */
export function truncateOwnExample(text: string, maxChars: number): string {
  if (text.length <= maxChars) return text
  const cut = beforeSplitVariable(cutText(text, maxChars))
  const half = Math.floor(maxChars / 2)
  const sentenceEnds = ['. ', '! ', '? '].map((mark) => cut.lastIndexOf(mark) + 1)
  const end = Math.max(cut.lastIndexOf('\n'), ...sentenceEnds)
  if (end >= half) return cut.slice(0, end).trimEnd()
  const lastSpace = cut.lastIndexOf(' ')
  return (lastSpace >= half ? cut.slice(0, lastSpace) : cut).trimEnd()
}

function beforeSplitVariable(text: string): string {
  const opener = text.lastIndexOf('{{')
  return opener >= 0 && !text.includes('}}', opener) ? text.slice(0, opener) : text
}

/** What the preview says about the examples of a request. */
export function ownExamplesSummary(enabled: boolean, names: readonly string[]): string {
  if (!enabled) return ' Using your own blocks as examples is off.'
  if (names.length === 0) return ' Includes none of your own blocks as examples.'
  const listed = names.map((name) => `“${name}”`).join(', ')
  return names.length === 1
    ? ` Includes one of your own blocks as an example, from your library: ${listed}.`
    : ` Includes ${names.length} of your own blocks as examples, from your library: ${listed}.`
}
