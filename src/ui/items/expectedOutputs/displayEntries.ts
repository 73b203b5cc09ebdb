import type { ExpectedOutput } from '../../../shared/items.ts'
import type { ExpectedOutputInput } from '../../../shared/schemas/expectedOutputs.ts'
import { runBulk } from '../../foundation/runBulk.ts'

/** One result as its dock shows it. */
export interface ExpectedOutputDisplayEntry
  extends Pick<
    ExpectedOutput,
    'id' | 'content' | 'aiTool' | 'aiModel' | 'attachment' | 'createdAt' | 'unreadable'
  > {
  /** The file itself, as long as it isn't saved. */
  attachmentDataUrl?: string
}

/** A result that waits for the first save of its item. */
export interface HeldExpectedOutput extends ExpectedOutputDisplayEntry {
  input: ExpectedOutputInput
}

export function holdExpectedOutput(input: ExpectedOutputInput): HeldExpectedOutput {
  const { content, aiTool, aiModel, attachment } = input
  const entry = {
    id: crypto.randomUUID(),
    content,
    aiTool,
    aiModel,
    createdAt: new Date().toISOString(),
    input,
  }
  if (!attachment) return { ...entry, attachment: null }
  const { filename, mimeType, dataBase64 } = attachment
  return {
    ...entry,
    attachment: { filename, mimeType, size: Math.ceil((dataBase64.length * 3) / 4) },
    attachmentDataUrl: `data:${mimeType};base64,${dataBase64}`,
  }
}

/** Saves one after another, the oldest first, so that they keep their order; counts the failed. */
export async function saveHeldExpectedOutputs(
  held: readonly HeldExpectedOutput[],
  save: (input: ExpectedOutputInput) => Promise<unknown>,
): Promise<number> {
  const { failed } = await runBulk(held.toReversed(), ({ input }) => save(input), 1)
  return failed.length
}

/** `word` names what was saved, such as "block". */
export function formatHeldSaveFailureMessage(failedCount: number, word: string): string {
  const outputs = failedCount === 1 ? 'output' : 'outputs'
  return `Saved. ${failedCount} expected ${outputs} couldn't be saved — add it again from the saved ${word}.`
}

export function formatAttachmentSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`
  return bytes < 1024 ** 2
    ? `${oneDecimal(bytes / 1024)} KB`
    : `${oneDecimal(bytes / 1024 ** 2)} MB`
}

/** An exact half goes up. */
function oneDecimal(value: number): string {
  return (Math.round(value * 10) / 10).toFixed(1)
}
