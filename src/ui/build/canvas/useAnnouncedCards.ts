import { useEffect, useEffectEvent, useRef } from 'react'
import { counted } from '../../../shared/text/counted.ts'
import { announce } from '../../foundation/announce.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { focusedRowKey } from '../../foundation/table/RovingRows.tsx'
import type { CanvasEntry, Composition } from '../composition/build.ts'
import type { History } from '../composition/history.ts'
import type { BuildData } from '../useBuild.ts'

/** Tells a screen reader what each step of the canvas's history has done, be it by mouse, by key or undone. */
export function useAnnouncedCards({ build, blocks }: BuildData) {
  const { prompts } = useAppData()
  const { composition, newBlockDrafts } = build
  const last = useRef(composition)

  function nameOf(card: CanvasEntry): string | undefined {
    if (card.kind === 'new') return newBlockDrafts.get(card.instanceId)?.name
    if (card.kind === 'step') return prompts.find(({ id }) => id === card.promptId)?.name
    return blocks.lookup.get(card.blockId)?.block.name
  }
  const tell = useEffectEvent((before: History<Composition>) => {
    announce(whatWasDone(before, composition, nameOf))
  })
  useEffect(() => {
    const before = last.current
    last.current = composition
    if (before !== composition) tell(before)
  }, [composition])
}

function whatWasDone(
  before: History<Composition>,
  now: History<Composition>,
  nameOf: (card: CanvasEntry) => string | undefined,
): string {
  // Saved, or others have changed it: the history begins anew.
  if (now.past.length + now.future.length === 0) return ''
  const idsBefore = idsOf(before)
  const ids = idsOf(now)
  if (ids.length < idsBefore.length) return 'Removed'
  if (ids.length > idsBefore.length) {
    const held = new Set(idsBefore)
    const [card, ...more] = now.state.entries.filter(({ instanceId }) => !held.has(instanceId))
    const name = card && more.length === 0 && nameOf(card)
    return `${name || counted(more.length + 1, card?.kind === 'step' ? 'step' : 'block')} added`
  }
  const place = ids.indexOf(focusedRowKey() ?? '')
  if (place >= 0 && ids[place] !== idsBefore[place]) return `${place + 1} of ${ids.length}`
  if (now.state === before.past.at(-1)) return 'Undone'
  return now.state === before.future[0] ? 'Redone' : ''
}

function idsOf({ state }: History<Composition>): string[] {
  return state.entries.map(({ instanceId }) => instanceId)
}
