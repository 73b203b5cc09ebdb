import { useScreenRequest } from '../foundation/state/useScreen.ts'
import { useLastShown } from '../foundation/useLastShown.ts'
import { BuildForm } from './BuildForm.tsx'

/** Where prompts, Skills and prompt sets are composed. */
export function BuildScreen() {
  const { shown, round } = useLastShown(useScreenRequest('canvas') ?? null)
  return <BuildForm key={round} request={shown} />
}
