/*
 * Asks on first use whether to start simple or with everything, and stores the answer as settings.
 * The dialog's visibility comes straight from `featureSetupComplete`, so nothing closes it by
 * hand: `choose` runs the update through `useRequest`, and the stored flag takes the dialog away.
 * If the update fails, the flag stays unset, the dialog remains with the problem shown, and either
 * button can be tried again.
 */
import { useState } from 'react'
import { seedStarterHomeWidgets } from '../../shared/home/places.ts'
import { FEATURE_PRESETS } from '../../shared/settings/features.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { Dialog, DialogContent, DialogHeader, DialogTitle } from '../foundation/controls/Dialog.tsx'
import { FieldError } from '../foundation/controls/FieldError.tsx'
import { useSettings } from '../foundation/state/useSettings.tsx'
import { useRequest } from '../foundation/useRequest.ts'

type Start = keyof typeof FEATURE_PRESETS

/** The first question: how much of the application to show. It stays until the answer is stored. */
export function FirstRunChooser() {
  const { settings, updateSettings } = useSettings()
  const { run, running, problem } = useRequest()
  /** The answer that was given last. */
  const [chosen, setChosen] = useState<Start | null>(null)
  // Marks just the button that was pressed as busy, not both.
  const isBusy = (start: Start) => running && start === chosen

  function choose(start: Start) {
    // Guards against a second answer while the first is being stored, whether from the other
    // button or from an attempt to close the dialog.
    if (running) return
    setChosen(start)
    const features = FEATURE_PRESETS[start]
    // The update is a function of the current settings because it has to look at `homeWidgets`:
    // existing ones are kept, and an empty list is seeded to suit the chosen preset's
    // `favoritesRatings`.
    void run(() =>
      updateSettings(({ homeWidgets }) => ({
        features,
        featureSetupComplete: true,
        homeWidgets:
          homeWidgets.length > 0 ? homeWidgets : seedStarterHomeWidgets(features.favoritesRatings),
      })),
    )
  }

  // Dismissing the dialog counts as the simple start, so there is no way past it that leaves the
  // features undecided.
  return (
    <Dialog open={!settings.featureSetupComplete} onOpenChange={() => choose('simple')}>
      <DialogContent aria-describedby={undefined} className="max-w-140">
        <DialogHeader>
          <DialogTitle>How would you like to start?</DialogTitle>
        </DialogHeader>
        <div className="grid grid-cols-2 divide-x *:flex *:flex-col *:first:pr-5 *:last:pl-5">
          <section>
            <h3 className="font-medium">Start simple</h3>
            <p className="mt-1 mb-4 flex-1 text-pretty text-text-2">
              Just the essentials: blocks, building prompts, your prompt library, and Chat. Turn on
              more features any time in Settings.
            </p>
            <Button busy={isBusy('simple')} onClick={() => choose('simple')}>
              Start simple
            </Button>
          </section>
          <section>
            <h3 className="font-medium">Show me everything</h3>
            <p className="mt-1 mb-4 flex-1 text-pretty text-text-2">Every feature switched on.</p>
            <Button
              variant="outline"
              busy={isBusy('everything')}
              onClick={() => choose('everything')}
            >
              Show me everything
            </Button>
          </section>
        </div>
        <FieldError>{problem}</FieldError>
      </DialogContent>
    </Dialog>
  )
}
