/*
 * Turns the counts of an added pack into one message. Each group of counts becomes a phrase, and
 * an empty phrase drops its sentence.
 */
import type { AddedPack, PackCounts } from '../../shared/schemas/packs.ts'
import { counted } from '../../shared/text/counted.ts'

/** What adding a pack did. */
export function describeAddPack({ name, added, restored, present }: AddedPack): string {
  // Variables that were already there go unmentioned: present counts of 2, 1 and 9 read "2 blocks
  // and 1 prompt".
  const presentItems = { ...present, variables: 0 }
  const [isNew, isBack, wasThere] = [added, restored, presentItems].map(listCounts)
  if (!isNew && !isBack) return `Everything in the ${name} is already in your library.`
  const sentences = [
    isNew && `Added ${isNew}.`,
    isBack && `Brought back ${isBack} from the Archive.`,
    wasThere && `${wasThere} were already there.`,
  ]
  return `${name}: ${sentences.filter(Boolean).join(' ')}`
}

/** "2 blocks, 1 prompt and 3 variables"; empty when there is nothing. */
function listCounts({ blocks, prompts, variables }: PackCounts): string {
  const counts = [
    blocks && counted(blocks, 'block'),
    prompts && counted(prompts, 'prompt'),
    variables && counted(variables, 'variable'),
  ].filter(Boolean)
  // Taking the last phrase off leaves the others to be joined by commas. With no phrases this
  // gives '', which the caller tests as false.
  const last = counts.pop() ?? ''
  return counts.length > 0 ? `${counts.join(', ')} and ${last}` : String(last)
}
