/*
 * Shows the progress, messages and buttons for the one model that is downloading, paused, failed
 * or installed. ActiveModel picks the view from model.state, and hands an installed model to
 * InstalledModel, which also tells which provider AI assist uses and can change that. The buttons
 * call the shared LocalModelControl, whose busy value names the running action: its own button
 * shows as busy while the others are disabled. Each view lays itself out with Controls, and the
 * download figures go through ProgressBar.
 */
import type { ReactNode } from 'react'
import { AI_PROVIDERS, LOCAL_AI_PROVIDER } from '../../../../../shared/ai/providers.ts'
import { Button } from '../../../../foundation/controls/Button.tsx'
import { keepFocus } from '../../../../foundation/controls/keepFocus.ts'
import { useSettingChange } from '../../../../foundation/settings/useSettingChange.ts'
import { useSettings } from '../../../../foundation/state/useSettings.tsx'
import { ServerProblem } from './ServerProblem.tsx'
import { lastRewriteText, progressText, speedText, timeLeftText } from './texts.ts'
import { useAssistProvider } from './useAssistProvider.ts'
import type { LocalModelControl } from './useLocalModel.ts'

interface ActiveModelProps {
  model: LocalModelControl
  /** To go on downloading; undefined for the default model. */
  name: string | undefined
  /**
   * When true, this computer can't use the model: going on with the download and switching AI
   * assist to it are no longer offered, but removing it still is.
   */
  isRefused: boolean
  /**
   * The reason for isRefused as the card shows it, compared with the last error so that the same
   * text doesn't appear twice.
   */
  refusal: string | undefined
}

/** The state of the model that is here or on its way, and what can be done with it. */
export function ActiveModel({ model, name, isRefused, refusal }: ActiveModelProps) {
  const { status, state, busy } = model
  // Nothing is known before the status has loaded. InstalledModel relies on this check when it
  // reads model.status without one.
  if (!status) return null
  const { download } = status.local
  const { bytes, total, bytesPerSecond } = download
  // Resuming and trying again are the same call with another label: both start the download of
  // this name. A refused model gets no button.
  const goOn = (label: string) =>
    !isRefused && (
      <Button
        size="sm"
        busy={busy === 'download'}
        disabled={busy === 'cancel' || busy === 'remove'}
        onClick={() => model.download(name)}
      >
        {label}
      </Button>
    )

  switch (state) {
    case 'downloading': {
      // Checking is part of the 'downloading' state. The bar then stands at full and the speed is
      // hidden, as no more bytes are coming in.
      const isChecking = download.state === 'verifying'
      // Either text may be empty, and filter(Boolean) then leaves it out, so no separator is left
      // hanging.
      const speed = [speedText(bytesPerSecond), timeLeftText(bytes, total, bytesPerSecond)]
      return (
        <Controls
          buttons={
            <Button
              variant="outline"
              size="sm"
              busy={busy === 'cancel'}
              disabled={busy === 'download' || busy === 'remove'}
              onClick={model.cancel}
            >
              Cancel
            </Button>
          }
        >
          <ProgressBar value={isChecking ? total : bytes} max={total} />
          <p className="mt-1.5 flex justify-between gap-3 text-caption text-text-2 tabular-nums">
            <span>{isChecking ? 'Checking the download…' : progressText(bytes, total)}</span>
            {!isChecking && <span>{speed.filter(Boolean).join(' · ')}</span>}
          </p>
        </Controls>
      )
    }
    case 'paused':
      return (
        <Controls
          buttons={
            <>
              {goOn('Resume')}
              <Button
                variant="outline"
                size="sm"
                busy={busy === 'remove'}
                disabled={busy === 'download' || busy === 'cancel'}
                onClick={model.remove}
              >
                Remove
              </Button>
            </>
          }
        >
          <ProgressBar value={bytes} max={total} />
          <p className="mt-1.5 text-caption text-text-2">
            Downloaded {progressText(bytes, total)}.
          </p>
        </Controls>
      )
    case 'failed':
      return (
        <Controls buttons={goOn('Try again')}>
          <p role="status" className="text-danger">
            {download.error || "The download didn't finish."}
          </p>
        </Controls>
      )
    case 'installed':
      return <InstalledModel model={model} isRefused={isRefused} refusal={refusal} />
  }
  // A state without a case above, such as 'notDownloaded', has nothing to show here.
  return null
}

/**
 * A component of its own, so that its hooks run just while a model is installed and don't come
 * after the early return in ActiveModel.
 */
function InstalledModel({ model, isRefused, refusal }: Omit<ActiveModelProps, 'name'>) {
  const { hardware, busy } = model
  const { lastError, lastErrorDetails, running, lastRun } = model.status!.local
  const { features } = useSettings().settings
  const change = useSettingChange()
  const { provider } = useAssistProvider(model.status)
  const usesLocal = provider === LOCAL_AI_PROVIDER
  // The card already gives the refusal above the list or in the model's row. If the last error
  // says the same, it is left out here, and the low memory note may show as if there were no
  // error.
  const isShownAbove = isRefused && lastError === refusal

  // Builds on the latest settings and spreads the features, so the other switches keep their
  // values.
  function turnOnAssist() {
    change((latest) => ({ features: { ...latest.features, aiAssist: true } }))
  }
  // Sets the provider and the switch in one change. With the provider alone, AI assist could stay
  // off and the button would seem to do nothing.
  function preferLocal() {
    change((latest) => ({
      ai: { ...latest.ai, defaultProvider: LOCAL_AI_PROVIDER },
      features: { ...latest.features, aiAssist: true },
    }))
  }
  // The order matters: a refusal comes before the switch, and the switch before the provider's
  // name. A refused model that AI assist doesn't use needs no line, so the result is null.
  function providerLine(): string | null {
    if (isRefused) {
      return usesLocal ? 'Choose another provider under Default AI provider below.' : null
    }
    if (!features.aiAssist) return 'AI assist is turned off.'
    return `AI assist uses ${usesLocal ? 'the local model' : AI_PROVIDERS[provider].label}.`
  }

  // With another provider in use the button reads 'Use the local model'. With the local one in use
  // but AI assist off, it reads 'Turn on AI assist'. With the local one in use and AI assist on,
  // there is no button.
  const changesUse = !isRefused && (!usesLocal || !features.aiAssist)
  return (
    <>
      {lastError && !isShownAbove && (
        <ServerProblem message={lastError} details={lastErrorDetails} />
      )}
      <Controls
        buttons={
          <>
            {changesUse && (
              <Button
                variant="outline"
                size="sm"
                disabled={busy !== null}
                onClick={usesLocal ? turnOnAssist : preferLocal}
              >
                {usesLocal ? 'Turn on AI assist' : 'Use the local model'}
              </Button>
            )}
            <Button
              variant="outline"
              size="sm"
              disabled={busy !== null}
              onClick={model.askToRemove}
            >
              Remove
            </Button>
          </>
        }
      >
        {!(lastError && !isShownAbove) && !running && hardware?.lowMemoryNote && (
          <p className="text-text-2">{hardware.lowMemoryNote}</p>
        )}
        {lastRun && <p className="text-caption text-text-3">{lastRewriteText(lastRun)}</p>}
        <p className="text-text-2">{providerLine()}</p>
      </Controls>
    </>
  )
}

/**
 * The tabIndex of -1 lets the box take focus from code without adding a stop for the Tab key.
 */
function Controls({ buttons, children }: { buttons: ReactNode; children: ReactNode }) {
  return (
    <div
      ref={keepFocus}
      tabIndex={-1}
      className="mt-2.5 flex flex-wrap items-center gap-x-4 gap-y-2 outline-none"
    >
      <div className="min-w-0 flex-1 basis-52">{children}</div>
      <div className="flex gap-2">{buttons}</div>
    </div>
  )
}

function ProgressBar({ value, max }: { value: number; max: number }) {
  // A total of 0 gives 0 instead of a division by zero, and the result is held between 0 and 100.
  // With 1 of 3 bytes the bar is 33.33…% wide and the announced value is 33; 5 of 4 bytes gives
  // 100.
  const percent = max > 0 ? Math.min(100, Math.max(0, (value / max) * 100)) : 0
  return (
    <div
      role="progressbar"
      aria-label="Download progress"
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(percent)}
      className="h-1.5 overflow-hidden rounded-full bg-line-2 forced-colors:border forced-colors:bg-surface"
    >
      <div className="h-full bg-fill forced-colors:bg-accent" style={{ width: `${percent}%` }} />
    </div>
  )
}
