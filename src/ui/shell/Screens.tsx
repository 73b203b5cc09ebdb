import { type ComponentType, useEffect, useEffectEvent, useReducer, useState } from 'react'
import { workThroughWhenIdle } from '../foundation/longLists/workThroughWhenIdle.ts'
import type { Screen, ScreenId } from '../foundation/state/screens.ts'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { ScreenProblem } from './ScreenBoundary.tsx'
import { ScreenLayer } from './ScreenLayer.tsx'

/** The current screen, and out of sight those that stay mounted once they were opened. */
export function Screens() {
  const { screens, screen } = useNavigation()
  const current = screens.find(({ id }) => id === screen)!
  const { isLoaded, hasFailed, retry } = useCode(current)
  // The last screen stays in sight until the code of this one is there.
  const [inSight, setInSight] = useState(screen)
  if ((isLoaded || hasFailed) && inSight !== screen) setInSight(screen)
  const [staying, setStaying] = useState<readonly ScreenId[]>([])
  if (isLoaded && current.staysMounted && !staying.includes(screen)) {
    setStaying([...staying, screen])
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

  function content(id: ScreenId) {
    const Component = code.get(id)
    if (Component) return <Component />
    return hasFailed && <ScreenProblem onRetry={retry} />
  }

  // Those that stay never change their order: a web page that is moved starts anew.
  const mounted = [...new Set([...staying, inSight])]
  return mounted
    .filter((id) => screens.some((it) => it.id === id))
    .map((id) => (
      <ScreenLayer key={id} id={id} isCurrent={id === screen} isInSight={id === inSight}>
        {content(id)}
      </ScreenLayer>
    ))
}

const code = new Map<ScreenId, ComponentType>()

async function loadCode({ id, load }: Screen) {
  if (!code.has(id)) code.set(id, await load())
}

/** Asks for the code of a screen, unless it is there already. */
function useCode(screen: Screen) {
  const [, drawAgain] = useReducer((round: number) => round + 1, 0)
  const [failed, setFailed] = useState<Screen | null>(null)
  const isLoaded = code.has(screen.id)
  const hasFailed = failed === screen
  useEffect(() => {
    if (!isLoaded && !hasFailed) loadCode(screen).then(drawAgain, () => setFailed(screen))
  }, [screen, isLoaded, hasFailed])
  return { isLoaded, hasFailed, retry: () => setFailed(null) }
}
