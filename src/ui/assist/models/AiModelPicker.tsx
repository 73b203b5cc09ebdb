import { ChevronDown, Lock } from 'lucide-react'
import { type AiProviderChoice, LOCAL_AI_PROVIDER } from '../../../shared/ai/providers.ts'
import { cn } from '../../foundation/controls/cn.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from '../../foundation/controls/DropdownMenu.tsx'
import type { AiModelChoice } from './modelChoice.ts'

interface AiModelPickerProps {
  options: readonly AiProviderChoice[]
  value: AiModelChoice
  onChange: (choice: AiModelChoice) => void
  id?: string
  disabled?: boolean
  'aria-describedby'?: string | undefined
  className?: string
}

/** Chooses a provider and one of its models. */
export function AiModelPicker({
  options,
  value,
  onChange,
  disabled,
  className,
  ...props
}: AiModelPickerProps) {
  const current = options.find(({ id }) => id === value.provider)
  const isLocal = value.provider === LOCAL_AI_PROVIDER
  // There is only one local model, whatever was saved.
  const model = (isLocal && current?.models[0]) || value.model
  const nameOf = (option: AiProviderChoice | undefined, name: string) =>
    option?.modelLabels?.[name] ?? name
  const label = current?.label ?? value.provider
  const text = model ? `${label} · ${nameOf(current, model)}` : label

  function modelsOf(option: AiProviderChoice): readonly string[] {
    // A saved one that the list has lost stays in sight.
    const isMissing = option === current && !isLocal && model && !option.models.includes(model)
    return isMissing ? [...option.models, model] : option.models
  }

  return (
    <DropdownMenu modal={false}>
      <DropdownMenuTrigger
        disabled={disabled}
        title={model ? text : undefined}
        className={cn(
          'field flex h-8 min-w-0 items-center gap-1.5 px-2.25 text-left disabled:opacity-50',
          className,
        )}
        {...props}
      >
        {isLocal && <Lock aria-hidden className="size-3 shrink-0 text-text-3" />}
        <span dir="auto" className="min-w-0 flex-1 truncate">
          {text}
        </span>
        <ChevronDown aria-hidden className="size-3.5 shrink-0 text-text-3" />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="min-w-(--radix-dropdown-menu-trigger-width)">
        {options.map((option) => {
          const { id, label } = option
          const models = modelsOf(option)
          const name = (
            <>
              {id === LOCAL_AI_PROVIDER && <Lock aria-hidden className="size-3" />}
              {label}
            </>
          )
          if (models.length === 0) {
            return (
              <DropdownMenuItem
                key={id}
                checked={option === current}
                onSelect={() => onChange({ provider: id, model: '' })}
              >
                {name}
              </DropdownMenuItem>
            )
          }
          return (
            <DropdownMenuSub key={id}>
              <DropdownMenuSubTrigger checked={option === current}>{name}</DropdownMenuSubTrigger>
              <DropdownMenuSubContent>
                <DropdownMenuRadioGroup
                  value={option === current ? model : ''}
                  onValueChange={(model) => onChange({ provider: id, model })}
                >
                  {models.map((name) => (
                    <DropdownMenuRadioItem key={name} value={name}>
                      {nameOf(option, name)}
                    </DropdownMenuRadioItem>
                  ))}
                </DropdownMenuRadioGroup>
              </DropdownMenuSubContent>
            </DropdownMenuSub>
          )
        })}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
