import { useEffect, useEffectEvent, useState } from 'react'
import type { ChatSummary } from '../../../shared/chat/chats.ts'
import type { GraphShow } from '../../../shared/home/widgets.ts'
import type { ListedBlock, ListedPrompt } from '../../../shared/items.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { doInSlices, type Slices } from '../../foundation/longLists/slices.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useSettings } from '../../foundation/state/useSettings.tsx'
import { useKeptList } from '../../foundation/useKeptList.ts'
import { isPackBlock, packItemIds } from '../packItems.ts'
import { type HomeLibrary, useHomeLibrary } from '../useHomeLibrary.ts'
import { namesInBlock, namesInPrompt } from './graphData.ts'

/** What the graph is made of: Home's library, with the chats and embedded blocks if they show. */
interface GraphLibrary extends HomeLibrary {
  embeddedBlocks: readonly ListedBlock[]
  chats: readonly ChatSummary[]
  /** All that these kinds need is there. */
  show: GraphShow
}

/** Null until all of it is there; after a change, the former one until its texts are read. */
export function useGraphLibrary(show: GraphShow): GraphLibrary | null {
  const library = useHomeLibrary()
  const { prompts } = library
  const { loading } = useAppData()
  const { homeExcludePacks, packItems } = useSettings().settings
  const chats = useKeptList(apiClient.chats.list, show.chats, prompts)
  const embedded = useKeptList(apiClient.blocks.getEmbedded, show.variables, prompts)
  const [ready, setReady] = useState<GraphLibrary | null>(null)

  // The library is another one whenever this leaves out others.
  const withoutPackBlocks = useEffectEvent((blocks: readonly ListedBlock[]) => {
    const ids = packItemIds(homeExcludePacks ? packItems : {})
    return blocks.filter((block) => !isPackBlock(block, ids))
  })

  useEffect(() => {
    if (loading || !chats || !embedded) return
    const embeddedBlocks = withoutPackBlocks(embedded)
    const finish = () => setReady({ ...library, embeddedBlocks, chats, show })
    if (!show.variables) return finish()
    return doInSlices(readNames([...library.blocks, ...embeddedBlocks], library.prompts), finish)
  }, [library, loading, chats, embedded, show])
  return ready
}

/** The graph asks for them later, and finds them remembered. */
function* readNames(
  blocks: readonly ListedBlock[],
  prompts: readonly ListedPrompt[],
): Slices<void> {
  for (const block of blocks) yield void namesInBlock(block)
  for (const prompt of prompts) yield void namesInPrompt(prompt)
}
