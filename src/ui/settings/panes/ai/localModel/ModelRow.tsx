/*
 * Draws one offer in the list of local models, with its size, its requirements and what this
 * computer makes of it. The active row shows a state tag and carries the controls passed as
 * children; other rows have a Download button, which hands the offer to model.choose. That button
 * is disabled while any action runs, while another model has to go first, and when the model is
 * refused.
 */
import { Ban, Info } from 'lucide-react'
import type { ReactNode } from 'react'
import type { LocalModelOffer } from '../../../../../shared/ai/localModel.ts'
import { Button } from '../../../../foundation/controls/Button.tsx'
import { cn } from '../../../../foundation/controls/cn.ts'
import { stateNames } from './state.ts'
import { aboutGbText, hasVerdictLine, requirementsText, verdictText } from './texts.ts'
import type { LocalModelControl } from './useLocalModel.ts'

interface ModelRowProps {
  offer: LocalModelOffer
  model: LocalModelControl
  /** It is the one that is here, or on its way. */
  isActive: boolean
  /** Another one has to go first. */
  isLocked: boolean
  /** The reason that already stands above the list. */
  topRefusal: string | null
  /** What can be done with it. */
  children?: ReactNode
}

export function ModelRow(props: ModelRowProps) {
  const { offer, model, isActive, isLocked, topRefusal, children } = props
  const { displayName, bytes, verdict } = offer
  const size = aboutGbText(bytes)
  // A refusal is told even in the active row, where a milder verdict is left out. A locked row
  // shows no verdict at all, as the model can't be chosen anyway.
  const isRefused = verdict === 'unavailable'
  // Highlights the button of the default model, but not once a download has begun or if the
  // verdict is anything but 'ready'. The buttons of the other rows are outlined.
  const isBest = offer.default && verdict === 'ready' && model.state === 'notDownloaded'
  return (
    <li
      className={cn(
        'border-t py-2.5 first:border-t-0',
        isActive && '-mx-2 rounded-row border-transparent bg-press px-2 [&+li]:border-transparent',
      )}
    >
      <div className={cn('flex items-start gap-6', isLocked && 'opacity-50')}>
        <div className="min-w-0 flex-1">
          <p>
            <span className="mr-2 font-medium">{displayName}</span>
            {size && <span className="text-text-3">{size} download</span>}
          </p>
          <p className="text-caption text-text-3">{requirementsText(offer)}</p>
          {!isLocked && (!isActive || isRefused) && hasVerdictLine(offer) && (
            <VerdictLine offer={offer} topRefusal={topRefusal} />
          )}
        </div>
        {isActive ? (
          <span className="text-caption text-text-2">{stateNames(model.status!.local).tag}</span>
        ) : (
          <Button
            variant={isBest ? 'default' : 'outline'}
            size="sm"
            aria-label={`Download ${displayName}`}
            disabled={model.busy !== null || isLocked || isRefused}
            onClick={() => model.choose(offer)}
          >
            Download
          </Button>
        )}
      </div>
      {children}
    </li>
  )
}

/**
 * A 'ready' model shows its note alone. Another verdict is put in bold, followed by its message.
 */
function VerdictLine({
  offer: { verdict, message, note },
  topRefusal,
}: {
  offer: LocalModelOffer
  /**
   * A message equal to this one is not repeated. If all rows share one reason, it is read once
   * above the list and each row keeps just its bold verdict.
   */
  topRefusal: string | null
}) {
  const isRefused = verdict === 'unavailable'
  const Icon = isRefused ? Ban : Info
  return (
    <p className={cn('mt-1 flex gap-1.5 text-caption', isRefused ? 'text-danger' : 'text-text-2')}>
      <Icon aria-hidden className="mt-0.5 size-3.5" />
      <span>
        {verdict === 'ready' ? (
          note
        ) : (
          <>
            <strong className="font-semibold">{verdictText(verdict)}.</strong>
            {message && message !== topRefusal && ` ${message}`}
          </>
        )}
      </span>
    </p>
  )
}
