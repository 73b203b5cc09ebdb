import { cutText } from '../../../shared/cutText.ts'
import { SIDE_MARGIN } from './layoutFlow.ts'

const LABEL_MIN = 6
const LABEL_MAX = 40
const LETTER_WIDTH = 6

/** How many letters a label has room for: it may take a little less than half of the chart. */
export function labelMaxChars(chartWidth: number): number {
  const letters = Math.floor(((chartWidth - 2 * SIDE_MARGIN) * 0.42 - 8) / LETTER_WIDTH)
  return Math.min(Math.max(letters, LABEL_MIN), LABEL_MAX)
}

export function truncate(name: string, maxChars: number): string {
  return name.length > maxChars ? `${cutText(name, maxChars - 1)}…` : name
}
