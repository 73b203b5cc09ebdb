/** Reads a file of instructions. It is loaded only once somebody chooses one. */
import type { AiInstructionSet } from '../../../../../shared/ai/instructions/instructionSet.ts'
import { AiInstructionsFileSchema } from '../../../../../shared/schemas/aiInstructions.ts'

/** Fails unless the whole file is what Brindlewick writes. */
export function readInstructionsFile(text: string): AiInstructionSet {
  const { format: _, ...set } = AiInstructionsFileSchema.parse(JSON.parse(text))
  return set
}
