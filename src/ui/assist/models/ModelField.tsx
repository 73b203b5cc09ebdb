import { useId } from 'react'
import type { AiProviderChoice } from '../../../shared/ai/providers.ts'
import { Label } from '../../foundation/controls/Label.tsx'
import { AiModelPicker } from './AiModelPicker.tsx'
import { type AiModelChoice, modelChoiceCount } from './modelChoice.ts'

interface ModelFieldProps {
  providers: readonly AiProviderChoice[]
  value: AiModelChoice
  onChange: (choice: AiModelChoice) => void
  /** Also where there is nothing to choose. */
  alwaysShown?: boolean
  describedBy?: string
}

/** The choice of a model in a form. */
export function ModelField(props: ModelFieldProps) {
  const { providers, value, onChange, alwaysShown = false, describedBy } = props
  const id = useId()
  const choices = modelChoiceCount(providers)
  if (choices === 0 || (!alwaysShown && choices === 1)) return null
  return (
    <div className="flex flex-col gap-1.5">
      <Label htmlFor={id}>Model</Label>
      <AiModelPicker
        id={id}
        options={providers}
        value={value}
        onChange={onChange}
        aria-describedby={describedBy}
        className="w-full"
      />
    </div>
  )
}
