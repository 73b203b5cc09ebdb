import { cutText } from '../cutText.ts'

/** More of it is there for whoever reads the item again. */
const MAX_SHOWN = 10_000

/** What a model is told of a change that others have overtaken: `overtaken` as `settleSave` gives it. */
export function changedMeanwhile(overtaken: Readonly<Record<string, unknown>>): string {
  const now = Object.entries(overtaken).map(([field, value]) => `${field}: ${inWords(value)}`)
  // A prompt tells neither the files of a Skill nor the words of its blocks.
  const has = (part: string) => Object.keys(overtaken).some((path) => path.split('.')[0] === part)
  const again = `Read it again${has('files') ? ' with get_skill' : ''}${has('blocks') ? ', and its blocks with get_block' : ''}`
  return `Somebody may have changed this meanwhile, so nothing was saved.\nIt is now:\n${now.join('\n')}\n${again}. Then send your change to that, with its updatedAt (get_prompt, get_block and the lists tell it).`
}

function inWords(value: unknown): string {
  if (value === null) return '(nothing)'
  const text = typeof value === 'string' ? value : JSON.stringify(value)
  return text.length > MAX_SHOWN ? `${cutText(text, MAX_SHOWN)}…` : text
}
