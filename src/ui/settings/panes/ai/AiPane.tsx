import type { PaneProps } from '../panes.ts'

export function AiPane(_props: PaneProps) {
  return null
}
