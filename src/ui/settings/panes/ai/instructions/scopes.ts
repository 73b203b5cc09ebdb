/*
 * Turns the targets and scopes of AI instructions into the words shown for them.
 */
import type {
  AiInstructionScope,
  AiInstructionTarget,
} from '../../../../../shared/ai/instructions/ids.ts'
import { AI_PROVIDERS } from '../../../../../shared/ai/providers.ts'

/**
 * 'grade' and 'privacy' read the same, so a label can't serve as the key of its target.
 */
export const GROUP_LABELS: Readonly<Record<AiInstructionTarget, string>> = {
  base: 'Every block and prompt',
  block: 'Block',
  staticPrompt: 'Static prompt',
  markdownDoc: 'Markdown document',
  grade: 'Evaluate',
  privacy: 'Evaluate',
  chat: 'Chat',
  userTurn: 'Request wording',
}

export function scopeLabel(scope: AiInstructionScope): string {
  return scope === 'default' ? 'Every provider' : `${AI_PROVIDERS[scope].label} only`
}
