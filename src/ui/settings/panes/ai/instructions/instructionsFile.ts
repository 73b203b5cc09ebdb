/** Reads a file of instructions. It is loaded only once somebody chooses one. */
import type { AiInstructionSet } from '../../../../../shared/ai/instructions/instructionSet.ts'
import { AiInstructionsFileSchema } from '../../../../../shared/schemas/aiInstructions.ts'

/** Null unless the whole file is what Brindlewick writes. */
export function readInstructionsFile(text: string): AiInstructionSet | null {
  let content: unknown
  try {
    content = JSON.parse(text)
  } catch {
    return null
  }
  const read = AiInstructionsFileSchema.safeParse(content)
  if (!read.success) return null
  const { format: _, ...set } = read.data
  return set
}
