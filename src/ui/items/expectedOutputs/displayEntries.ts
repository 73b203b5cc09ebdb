import type { ExpectedOutput } from '../../../shared/items.ts'
import type { ExpectedOutputInput } from '../../../shared/schemas/expectedOutputs.ts'
import { runBulk } from '../../foundation/runBulk.ts'
import { readFileAsBase64 } from './readFileAsBase64.ts'

/** One result as its dock shows it. */
export interface ExpectedOutputDisplayEntry
  extends Pick<
    ExpectedOutput,
    'id' | 'content' | 'aiTool' | 'aiModel' | 'attachment' | 'createdAt' | 'unreadable'
  > {
  /** That of its attachment, as long as it isn't saved. */
  file?: File | null
}

/** A result as it was written. */
export interface WrittenOutput extends Pick<ExpectedOutput, 'content' | 'aiTool' | 'aiModel'> {
  file: File | null
}

/** A result that waits for the first save of its item. Its file is gone once the program has ended. */
export type HeldExpectedOutput = ExpectedOutputDisplayEntry & WrittenOutput

export function holdExpectedOutput(written: WrittenOutput): HeldExpectedOutput {
  const { file } = written
  return {
    ...written,
    id: crypto.randomUUID(),
    attachment: file && { filename: file.name, mimeType: mimeTypeOf(file), size: file.size },
    createdAt: new Date().toISOString(),
  }
}

export async function outputInput({
  content,
  aiTool,
  aiModel,
  file,
}: WrittenOutput): Promise<ExpectedOutputInput> {
  const attachment = file && {
    filename: file.name,
    mimeType: mimeTypeOf(file),
    dataBase64: await readFileAsBase64(file),
  }
  return { content, aiTool, aiModel, attachment }
}

function mimeTypeOf(file: File): string {
  return file.type || 'application/octet-stream'
}

/** Whether its file was left behind when the program ended. */
export function hasLostFile({ attachment, file }: HeldExpectedOutput): boolean {
  return attachment !== null && file === null
}

/** Saves one after another, the oldest first, so that they keep their order; counts the failed. */
export async function saveHeldExpectedOutputs(
  held: readonly HeldExpectedOutput[],
  save: (output: HeldExpectedOutput) => Promise<unknown>,
): Promise<number> {
  const { failed } = await runBulk(held.toReversed(), save, 1)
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
