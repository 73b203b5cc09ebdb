import type { Ref } from 'react'
import { CanvasDropzone } from './canvas/CanvasDropzone.tsx'
import { CanvasStepCard } from './canvas/CanvasStepCard.tsx'
import { NewInstead } from './canvas/NewInstead.tsx'
import type { Build, BuildChange } from './composition/build.ts'
import type { Steps } from './steps/useSteps.ts'

interface StepsPaneProps {
  build: Build
  change: (change: BuildChange) => void
  steps: Steps['steps']
  canvas: Ref<HTMLDivElement>
}

/** The prompts of a set, in order. */
export function StepsPane({ build, change, steps, canvas }: StepsPaneProps) {
  const { entries } = build.composition.state
  return (
    <>
      <p className="text-text-3">
        Build a prompt set by dragging prompts into the canvas. They run in the order shown.
      </p>
      <CanvasDropzone
        ref={canvas}
        isEmpty={entries.length === 0}
        emptyMessage="Drag prompts here to build your prompt set"
        emptyAction={<NewInstead build={build} change={change} />}
      >
        {entries.map((entry, index) => {
          const step = entry.kind === 'step' && steps.get(entry.promptId)
          return (
            step && (
              <CanvasStepCard
                key={entry.instanceId}
                instanceId={entry.instanceId}
                index={index}
                isLast={index === entries.length - 1}
                change={change}
                entry={entry}
                step={step}
              />
            )
          )
        })}
      </CanvasDropzone>
    </>
  )
}
