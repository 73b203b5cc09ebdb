import { Info } from 'lucide-react'
import { useState } from 'react'
import { Tooltip, TooltipContent, TooltipTrigger } from './Tooltip.tsx'

const OPEN_DELAY_MS = 150

/** Explains what stands beside it: under the pointer, with the keyboard on it, and at a click. */
export function InfoTip({ topic, children }: { topic: string; children: string }) {
  const [open, setOpen] = useState(false)
  return (
    <Tooltip
      open={open}
      onOpenChange={setOpen}
      delayDuration={OPEN_DELAY_MS}
      disableHoverableContent
    >
      <TooltipTrigger
        type="button"
        aria-label={`About ${topic}`}
        data-info-tip
        // A press closes other tooltips.
        onPointerDown={(event) => event.preventDefault()}
        onClick={(event) => {
          event.preventDefault() // in a label it would also press the labelled control
          setOpen(true)
        }}
        className="inline-flex size-5 items-center justify-center rounded-full text-text-3 hover:text-text"
      >
        <Info aria-hidden className="size-3.5" />
      </TooltipTrigger>
      <TooltipContent side="top" className="max-w-72">
        {children}
      </TooltipContent>
    </Tooltip>
  )
}
