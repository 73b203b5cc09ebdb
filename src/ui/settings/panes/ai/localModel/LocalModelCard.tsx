/*
 * Puts together the settings card for the local model. LocalModelCard calls useLocalModel once and
 * passes the result down, so the list, the controls and the dialogs share one state and one busy
 * value. Models appears once both the status and the hardware are known; until then a loading text
 * or the load problem stands in its place. It has two layouts: a single offer gets a plain
 * Download button, and several offers get a list with the controls inside the active row. The
 * memory setting shows just while a model is installed.
 */
import { Lock } from 'lucide-react'
import type { LocalModelStatus } from '../../../../../shared/ai/localModel.ts'
import { LOCAL_MODEL_IDLE_CHOICES } from '../../../../../shared/settings/defaults.ts'
import { Badge } from '../../../../foundation/controls/Badge.tsx'
import { Button } from '../../../../foundation/controls/Button.tsx'
import { OptionSelect } from '../../../../foundation/controls/OptionSelect.tsx'
import { RowStatus } from '../../../../foundation/settings/RowStatus.tsx'
import { descriptionId, SettingRow } from '../../../../foundation/settings/SettingRow.tsx'
import { SettingsCard } from '../../../../foundation/settings/SettingsCard.tsx'
import { useSettingChange } from '../../../../foundation/settings/useSettingChange.ts'
import { useSettings } from '../../../../foundation/state/useSettings.tsx'
import { ActiveModel } from './ActiveModel.tsx'
import { LocalModelDialogs } from './LocalModelDialogs.tsx'
import { ModelRow } from './ModelRow.tsx'
import { sharedRefusal, stateNames } from './state.ts'
import { idleLabel, lockedChoiceText, sizeSentence } from './texts.ts'
import { type LocalModelControl, useLocalModel } from './useLocalModel.ts'

/** The model that runs on this computer: choosing, downloading and removing it. */
export function LocalModelCard() {
  const model = useLocalModel()
  const { status, hardware, info, offers, state, loadProblem } = model
  // Stays empty until the status is there, and the sentence is then left out below.
  const size = status && sizeSentence(status.local, info?.bytes)
  // One offer that asks for graphics memory is enough to choose the longer explanation.
  const needsCard = offers.some(({ requirements }) => requirements.minVramGb)
  return (
    <SettingsCard>
      <SettingRow id="ai-local-model" control={status && <StateBadge local={status.local} />}>
        <p className="mt-2 text-text-2">
          Nothing you write is sent anywhere, and it works offline once it's downloaded.
          {size && ` ${size}`}
        </p>
        {offers.length > 1 && (
          <p className="mt-1 text-text-3">
            {needsCard
              ? 'Larger models need a graphics card with its own memory. They look more carefully at your prompts and rewrite them more thoroughly. How fast a model is depends on your computer and your graphics card.'
              : 'Larger models look more carefully at your prompts and rewrite them more thoroughly. How fast a model is depends on your computer.'}
          </p>
        )}
        {status && hardware ? (
          <Models model={model} />
        ) : (
          <p role="status" className={loadProblem ? 'mt-2 text-danger' : 'mt-2 text-text-3'}>
            {loadProblem || 'Loading…'}
          </p>
        )}
        <LocalModelDialogs model={model} />
      </SettingRow>
      {state === 'installed' && <MemoryRow />}
    </SettingsCard>
  )
}

function StateBadge({ local }: { local: LocalModelStatus }) {
  // Matching the start of the text covers each badge that begins with 'Ready', whatever follows
  // it, so rewording those badges changes their colour.
  const { badge } = stateNames(local)
  return (
    <Badge variant={badge.startsWith('Ready') ? 'default' : 'secondary'}>
      <Lock aria-hidden />
      {badge}
    </Badge>
  )
}

/**
 * Expects status, hardware and state to be loaded, which LocalModelCard checks before rendering
 * it.
 */
function Models({ model }: { model: LocalModelControl }) {
  const { hardware, offers, state, chosen, status, busy, problem } = model
  const isList = offers.length > 1
  // Without an offer marked as default the first one counts, and with no offers this is undefined.
  const defaultOffer = offers.find((offer) => offer.default) ?? offers[0]
  // An installed model is known by the name in its status. One that is on its way, paused or
  // failed goes by the chosen name, or by the default offer if none was chosen. With nothing
  // downloaded, no name is active.
  const activeName =
    state === 'installed'
      ? status?.local.modelName
      : state !== 'notDownloaded'
        ? (chosen ?? defaultOffer?.name)
        : undefined
  // Undefined with a single offer, and also when the active name is not among the offers. The
  // controls then stand above the list or by themselves instead of inside a row.
  const active = isList ? offers.find(({ name }) => name === activeName) : undefined
  // The verdict on the active model counts if there is one, otherwise the verdict on the hardware.
  // Comparing with false means that a missing answer is not taken as a refusal.
  const isRefused = active ? active.verdict === 'unavailable' : hardware?.ok === false
  const refusal = active ? active.message : hardware?.message
  // In a list, the text above it is what sharedRefusal finds for the offers as a whole, and a
  // refusal of one model is left to its row. A single offer has no row, so its own refusal goes on
  // top.
  const topRefusal = isList ? sharedRefusal(offers) : isRefused ? (refusal ?? null) : null
  // A text here means that the other models can't be chosen for now. It locks every row but the
  // active one, and is shown below the list as the reason.
  const lock = lockedChoiceText(state!)
  // The name is passed on for a list alone. With a single offer it is undefined, which downloads
  // the default model.
  const controls = state !== 'notDownloaded' && (
    <ActiveModel
      model={model}
      name={isList ? activeName : undefined}
      isRefused={isRefused}
      refusal={refusal}
    />
  )
  return (
    <>
      <RowStatus message={topRefusal ? { kind: 'error', text: topRefusal } : null} />
      {!isList && !isRefused && state !== 'installed' && hardware?.note && (
        <p className="mt-2 text-text-3">{hardware.note}</p>
      )}
      {!isList && !isRefused && state === 'notDownloaded' && (
        <Button
          size="sm"
          busy={busy === 'download'}
          disabled={busy !== null && busy !== 'download'}
          onClick={() => model.download()}
          className="mt-3"
        >
          Download
        </Button>
      )}
      {!active && controls && <div className="mt-3">{controls}</div>}
      {isList && (
        <ul aria-label="Local models" className="mt-3">
          {offers.map((offer) => (
            <ModelRow
              key={offer.name}
              offer={offer}
              model={model}
              isActive={offer === active}
              isLocked={offer !== active && lock !== null}
              topRefusal={topRefusal}
            >
              {offer === active && controls}
            </ModelRow>
          ))}
        </ul>
      )}
      {isList && lock && <p className="mt-2 text-caption text-text-3">{lock}</p>}
      <RowStatus message={problem ? { kind: 'error', text: problem } : null} />
    </>
  )
}

/**
 * Changing the choice stores the minutes at once; there is no separate save.
 */
function MemoryRow() {
  const { localModelIdleMinutes } = useSettings().settings
  const change = useSettingChange()
  return (
    <SettingRow
      id="ai-local-model-memory"
      htmlFor="local-model-idle"
      control={
        <OptionSelect
          id="local-model-idle"
          aria-describedby={descriptionId('ai-local-model-memory')}
          className="h-8 w-34"
          value={localModelIdleMinutes}
          options={LOCAL_MODEL_IDLE_CHOICES.map((minutes) => ({
            value: minutes,
            label: idleLabel(minutes),
          }))}
          onChange={(minutes) => change({ localModelIdleMinutes: minutes })}
        />
      }
    />
  )
}
