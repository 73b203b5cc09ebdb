import type { Prompt } from '../../../shared/items.ts'

/** Whether an AI app or another computer has written in a prompt since it was opened or saved here. */
export function isOvertaken(
  opened: Prompt | null,
  /** As the list has it, which may be older: it is read again after a save. */
  listed: Prompt | null | undefined,
): boolean {
  if (!opened || !listed || listed.updatedAt <= opened.updatedAt) return false
  return contentOf(opened) !== contentOf(listed)
}

function contentOf({ staticText, blockRefs, promptIds, promptSteps }: Prompt): string {
  return JSON.stringify([staticText, blockRefs, promptIds, promptSteps])
}
