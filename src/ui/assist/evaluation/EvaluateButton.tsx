import { ClipboardCheck, Sparkles } from 'lucide-react'
import { type FormEvent, type RefObject, useId, useRef, useState } from 'react'
import { AI_PROVIDERS, LOCAL_AI_PROVIDER } from '../../../shared/ai/providers.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../../foundation/controls/Popover.tsx'
import { Radio, RadioGroup } from '../../foundation/controls/RadioGroup.tsx'
import { ModelField } from '../models/ModelField.tsx'
import { effectiveModel, evaluationStart, firstModelOf } from '../models/modelChoice.ts'
import { useAiAssist } from '../useAiAssist.tsx'
import type { Evaluation, EvaluationKind } from './useEvaluation.ts'

const EVALUATIONS: readonly { value: EvaluationKind; label: string; detail: string }[] = [
  {
    value: 'grade',
    label: 'Grade',
    detail: 'A score out of 10, what works, and what to improve.',
  },
  {
    value: 'privacy',
    label: 'Privacy',
    detail:
      'Checks for personal, financial or confidential details before you paste it into a public AI.',
  },
]

/** Asks a model about a saved item; nothing of the item changes. */
export function EvaluateButton({ evaluation }: { evaluation: Evaluation }) {
  const [isOpen, setOpen] = useState(false)
  const runButton = useRef<HTMLButtonElement>(null)
  const { enabled, running, run } = evaluation
  if (!enabled) return null
  return (
    <Popover open={isOpen && !running} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <Button variant="outline" size="row" busy={running} className="self-start">
          <ClipboardCheck aria-hidden />
          Evaluate
        </Button>
      </PopoverTrigger>
      <PopoverContent
        aria-label="Evaluate"
        align="start"
        className="w-80"
        onOpenAutoFocus={(event) => {
          event.preventDefault()
          runButton.current?.focus()
        }}
      >
        <EvaluateForm
          runButton={runButton}
          onRun={(...choice) => {
            setOpen(false)
            void run(...choice)
          }}
        />
      </PopoverContent>
    </Popover>
  )
}

interface EvaluateFormProps {
  runButton: RefObject<HTMLButtonElement | null>
  onRun: Evaluation['run'] extends (...choice: infer Choice) => unknown
    ? (...choice: Choice) => void
    : never
}

function EvaluateForm({ runButton, onRun }: EvaluateFormProps) {
  const { providers = [], defaultProvider = 'local' } = useAiAssist() ?? {}
  const [kind, setKind] = useState<EvaluationKind>('grade')
  const [chosen, setChosen] = useState(() => firstModelOf(defaultProvider, providers))
  const model = effectiveModel(chosen, providers, defaultProvider)
  const id = useId()
  const isSent = kind === 'privacy' && model.provider !== LOCAL_AI_PROVIDER
  const hasLocal = providers.some(({ id }) => id === LOCAL_AI_PROVIDER)

  function changeKind(next: EvaluationKind) {
    setKind(next)
    setChosen(firstModelOf(evaluationStart(next, providers, defaultProvider), providers))
  }
  function submit(event: FormEvent) {
    event.preventDefault()
    event.stopPropagation()
    onRun(kind, model)
  }
  return (
    <form className="flex flex-col gap-3" onSubmit={submit}>
      <RadioGroup
        aria-label="Evaluation"
        value={kind}
        onValueChange={(next) => changeKind(next as EvaluationKind)}
      >
        {EVALUATIONS.map(({ value, label, detail }) => (
          <Radio key={value} value={value}>
            <span className="font-medium">{label}</span>
            <span className="block text-caption text-text-3">{detail}</span>
          </Radio>
        ))}
      </RadioGroup>
      <ModelField
        alwaysShown
        providers={providers}
        value={model}
        onChange={setChosen}
        describedBy={isSent ? `${id}-sent` : undefined}
      />
      {isSent && (
        <p id={`${id}-sent`} className="text-caption text-text-3">
          Sends the text to {AI_PROVIDERS[model.provider].label}.
          {hasLocal && ' The local model keeps it on this computer.'}
        </p>
      )}
      <Button ref={runButton} type="submit" size="sm">
        <Sparkles aria-hidden />
        Run
      </Button>
    </form>
  )
}
