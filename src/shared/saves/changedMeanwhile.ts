import { cutText } from '../cutText.ts'

/** More of it is there for whoever reads the item again. */
const MAX_SHOWN = 10_000

/** What get_prompt doesn't tell of a prompt. */
const READ_BY: Readonly<Record<string, string>> = { blocks: 'get_block', files: 'get_skill' }

/** What a model is told of a change that others have overtaken: `overtaken` as `settleSave` gives it. */
export function changedMeanwhile(overtaken: Readonly<Record<string, unknown>>): string {
  const now = Object.entries(overtaken).map(([field, value]) => `${field}: ${inWords(value)}`)
  const [tool] = Object.keys(overtaken).flatMap((field) => READ_BY[field.split('.', 1)[0]!] ?? [])
  const again = tool ? `Read it again with ${tool}` : 'Read it again'
  return `Somebody may have changed this meanwhile, so nothing was saved.\nIt is now:\n${now.join('\n')}\n${again}, and send your change to that.`
}

function inWords(value: unknown): string {
  if (value === null) return '(nothing)'
  const text = typeof value === 'string' ? value : JSON.stringify(value)
  return text.length > MAX_SHOWN ? `${cutText(text, MAX_SHOWN)}…` : text
}
