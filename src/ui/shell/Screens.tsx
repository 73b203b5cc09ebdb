import { type ComponentType, useEffect, useEffectEvent, useReducer, useState } from 'react'
import { workThroughWhenIdle } from '../foundation/longLists/workThroughWhenIdle.ts'
import type { Screen, ScreenId } from '../foundation/state/screens.ts'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { ScreenLayer } from './ScreenLayer.tsx'

/** The current screen, and out of sight those that stay mounted once they were opened. */
export function Screens() {
  const { screens, screen } = useNavigation()
  const current = screens.find(({ id }) => id === screen)!
  const isLoaded = useIsLoaded(current)
  // The last screen stays in sight until the code of this one is there.
  const [inSight, setInSight] = useState<ScreenId | null>(null)
  const [staying, setStaying] = useState<readonly ScreenId[]>([])
  if (isLoaded && inSight !== screen) {
    setInSight(screen)
    if (current.staysMounted && !staying.includes(screen)) setStaying([...staying, screen])
  }

  // Opening one of the others then takes no time.
  const loadOthers = useEffectEvent(() =>
    workThroughWhenIdle(screens, (other) => {
      loadCode(other).catch(() => {}) // it is told when the person opens it
    }),
  )
  useEffect(() => {
    if (isLoaded) return loadOthers()
  }, [isLoaded])

  // Those that stay never change their order: a web page that is moved starts anew.
  const mounted = new Set([...staying, inSight])
  return [...mounted].map((id) => {
    const Component = screens.some((it) => it.id === id) && code.get(id)
    if (!id || !Component) return null
    return (
      <ScreenLayer key={id} id={id} isCurrent={id === screen} isInSight={id === inSight}>
        <Component />
      </ScreenLayer>
    )
  })
}

const code = new Map<ScreenId | null, ComponentType>()

async function loadCode({ id, load }: Screen) {
  if (!code.has(id)) code.set(id, await load())
}

/** Whether the code of a screen is there; asks for it if not. */
function useIsLoaded(screen: Screen): boolean {
  const [, drawAgain] = useReducer((round: number) => round + 1, 0)
  const [problem, setProblem] = useState<Error | null>(null)
  const isLoaded = code.has(screen.id)
  useEffect(() => {
    if (!isLoaded) loadCode(screen).then(drawAgain, setProblem)
  }, [screen, isLoaded])
  if (problem) throw problem
  return isLoaded
}
