/*
 * Offers the starter pack while the library has neither blocks nor prompts. `StarterPackOffer`
 * decides whether the offer is due and has room; `Offer` is mounted only then, so the pack list
 * isn't asked for before. Adding runs through `useRequest`, which supplies the busy state and the
 * error text, while 'Not now' stores `packsOfferDismissed`, which ends the offer.
 */
import { useEffect, useSyncExternalStore } from 'react'
import { announce } from '../foundation/announce.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { FieldError } from '../foundation/controls/FieldError.tsx'
import { keepFocusInScreen } from '../foundation/controls/keepFocus.ts'
import { SHOWN_VARIABLES, useShowVariables } from '../foundation/settings/showVariables.ts'
import { useSettingChange } from '../foundation/settings/useSettingChange.ts'
import { hasForm, onUnsavedForms } from '../foundation/state/unsavedForms.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { useSettings } from '../foundation/state/useSettings.tsx'
import { useAnswer } from '../foundation/useAnswer.ts'
import { useRequest } from '../foundation/useRequest.ts'
import { MorePacksLink } from '../packs/MorePacksLink.tsx'
import { useAddPack } from '../packs/useAddPack.ts'

const STARTER_PACK_ID = 'starter'

/** Offers ready-made blocks to an empty library, until the person has answered once. */
export function StarterPackOffer() {
  const { loading, blocks, prompts } = useAppData()
  const { featureSetupComplete, packsOfferDismissed } = useSettings().settings
  const { screen } = useNavigation()
  // Waits for loading to end, as lists that haven't arrived yet could pass for an empty library
  // and flash the offer.
  const isEmpty = !loading && blocks.length === 0 && prompts.length === 0
  // It would lie on the fields of a form. Settings have the same packs, and what lies under it there.
  const hasRoom = !useSyncExternalStore(onUnsavedForms, () => hasForm(screen))
  // Feature setup comes first, so this doesn't compete with the first-run question.
  const isDue = isEmpty && featureSetupComplete && !packsOfferDismissed && screen !== 'settings'
  return isDue && hasRoom && <Offer />
}

const NOT_ADDED = 'The pack couldn’t be added. Try again, or add it later in Settings.'

/**
 * Mounted and unmounted by the conditions above, which is why the focus handling can sit in its
 * unmount cleanup.
 */
function Offer() {
  const { answer: packs } = useAnswer(apiClient.packs.list, [])
  const pack = packs?.find(({ id }) => id === STARTER_PACK_ID)
  const { addBuiltIn } = useAddPack()
  const showVariables = useShowVariables()
  const change = useSettingChange()
  // Whatever the cause of a failure, the person reads this one sentence, which also says where to
  // find the pack later.
  const { run, running, problem } = useRequest(() => NOT_ADDED)

  // When it goes, the keyboard that was on it goes on in the screen.
  useEffect(() => keepFocusInScreen, [])

  async function add() {
    // The announcement waits for the pack to be added. If adding throws, nothing is announced and
    // the error goes to `run`.
    announce(await addBuiltIn(STARTER_PACK_ID))
  }

  // Nothing is drawn until the list has arrived, nor if it lacks the starter pack; the text below
  // needs the pack's counts.
  if (!pack) return null
  return (
    <section
      aria-label="Starter pack"
      className="pointer-events-auto w-88 max-w-full animate-menu-in rounded-card border bg-raised p-4 shadow-menu"
    >
      <h2 className="text-title font-semibold">Start with ready-made blocks?</h2>
      <p className="mt-1 text-pretty text-text-2">
        The Starter pack adds {pack.blocks} blocks, {pack.prompts} prompts and {pack.variables}{' '}
        sample variables for everyday work, such as summarizing a document, replying to a message
        and turning notes into actions. Change or delete any of them.{' '}
        {showVariables.isDue && SHOWN_VARIABLES}
      </p>
      <p className="mt-2 text-caption text-pretty text-text-3">
        Packs for finance, legal, marketing, sales, HR and customer support are in Settings, under
        Backup & data. <MorePacksLink />
      </p>
      <FieldError className="mt-2">{problem}</FieldError>
      <div className="mt-3 flex justify-end gap-2">
        <Button
          variant="ghost"
          size="sm"
          disabled={running}
          onClick={() => change({ packsOfferDismissed: true })}
        >
          Not now
        </Button>
        <Button size="sm" busy={running} onClick={() => run(add)}>
          Add the starter pack
        </Button>
      </div>
    </section>
  )
}
