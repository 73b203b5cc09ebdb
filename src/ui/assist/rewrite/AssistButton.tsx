import { Sparkles } from 'lucide-react'
import {
  type FormEvent,
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useId,
  useRef,
  useState,
} from 'react'
import { visibleAiSuggestions } from '../../../shared/ai/instructions/instructionSet.ts'
import { AI_ASSIST_INSTRUCTION_LIMIT } from '../../../shared/ai/limits.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { Input } from '../../foundation/controls/Input.tsx'
import { Label } from '../../foundation/controls/Label.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../../foundation/controls/Popover.tsx'
import { Spinner } from '../../foundation/controls/Spinner.tsx'
import { useSettings } from '../../foundation/state/useSettings.tsx'
import { ModelField } from '../models/ModelField.tsx'
import { effectiveModel, firstModelOf } from '../models/modelChoice.ts'
import { useAiAssist } from '../useAiAssist.tsx'
import type { Rewrite, RewriteRequest } from './useRewrite.ts'

const MAX_SUGGESTIONS = 3

/** Whoever has pressed the figure of a suggestion, and nothing else for so long, means that. */
const PAUSE_MS = 700

/** A narrow pane has no room for it beside the formatting. */
const CAPTION = '@max-[340px]/pane:sr-only'

/** Asks what should change in a text; while it is rewritten, it stops that. */
export function AssistButton({ rewrite }: { rewrite: Rewrite }) {
  const [isOpen, setOpen] = useState(false)
  const { enabled, running, typed, run, stop } = rewrite
  if (!enabled) return null
  if (running) {
    return (
      <Button variant="outline" size="row" aria-label="Stop AI assist" onClick={stop}>
        <Spinner />
        <span className={CAPTION}>Stop</span>
      </Button>
    )
  }
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <Button
          variant="ghost"
          size="row"
          title="AI assist"
          className="data-[state=open]:bg-press data-[state=open]:text-text"
        >
          <Sparkles aria-hidden />
          <span className={CAPTION}>AI assist</span>
        </Button>
      </PopoverTrigger>
      <AssistForm
        typed={typed}
        onRun={(request) => {
          setOpen(false)
          void run(request)
        }}
      />
    </Popover>
  )
}

interface AssistFormProps extends Pick<Rewrite, 'typed'> {
  onRun: (request: RewriteRequest) => void
}

function AssistForm(props: AssistFormProps) {
  const runButton = useRef<HTMLButtonElement>(null)
  return (
    <PopoverContent
      aria-label="AI assist"
      className="w-80"
      onOpenAutoFocus={(event) => {
        event.preventDefault()
        runButton.current?.focus()
      }}
    >
      <AssistFields runButton={runButton} {...props} />
    </PopoverContent>
  )
}

interface AssistFieldsProps extends AssistFormProps {
  runButton: RefObject<HTMLButtonElement | null>
}

/** But for what is typed, it begins anew each time it is opened. */
function AssistFields({ runButton, typed, onRun }: AssistFieldsProps) {
  const { providers = [], defaultProvider = 'local' } = useAiAssist() ?? {}
  const { aiInstructions } = useSettings().settings
  const suggestions = visibleAiSuggestions(aiInstructions).slice(0, MAX_SUGGESTIONS)
  const [instruction, setInstruction] = useState(() => typed.current)
  const [chosen, setChosen] = useState(() => firstModelOf(defaultProvider, providers))
  const model = effectiveModel(chosen, providers, defaultProvider)
  const id = useId()
  const field = useRef<HTMLInputElement>(null)
  const run = (text: string) => onRun({ ...model, instruction: text.trim() })

  function submit(event: FormEvent) {
    event.preventDefault()
    event.stopPropagation()
    if (meant.current) meant.current()
    else run(instruction)
  }
  const soon = useRef(0)
  /** Runs the suggestion whose figure was pressed, if nothing has followed. */
  const meant = useRef<() => void>(null)
  useEffect(() => () => clearTimeout(soon.current), [])
  function takeKey(event: KeyboardEvent) {
    clearTimeout(soon.current)
    // Enter only says it sooner.
    if (event.key === 'Enter') return
    meant.current = null
    const { target, currentTarget } = event
    const isTyping = target instanceof HTMLInputElement
    // In the menu of models, keys look for a name.
    const isElsewhere = !currentTarget.contains(target as Node)
    if (isTyping || isElsewhere || event.ctrlKey || event.metaKey || event.altKey) return
    // On French and Arabic keyboards, among others, that key alone writes something else. A letter
    // begins a word.
    const place = /\p{L}/u.test(event.key) ? '' : event.code
    const digit = /^[1-3]$/.exec(event.key)?.[0] ?? /^Digit([1-3])$/.exec(place)?.[1]
    const suggestion = digit && !event.shiftKey && suggestions[Number(digit) - 1]
    // Whoever writes at once means the field, and the next space would press the button.
    if (suggestion || (target === runButton.current && /^\S$/u.test(event.key))) {
      field.current?.focus()
    }
    if (!suggestion) return
    // So does whoever goes on, as with "2 sentences less".
    meant.current = () => {
      typed.current = instruction
      run(suggestion.instruction)
    }
    soon.current = window.setTimeout(meant.current, PAUSE_MS)
  }

  return (
    <form className="flex flex-col gap-3" onSubmit={submit} onKeyDown={takeKey}>
      {suggestions.length > 0 && (
        <div className="-mx-3 flex flex-col border-b px-1.5 pb-2">
          <p className="px-1.5 pb-1 text-caption text-text-2">Suggestions</p>
          {suggestions.map(({ id, label, instruction }, index) => (
            <Button
              key={id}
              variant="ghost"
              size="sm"
              aria-keyshortcuts={String(index + 1)}
              className="justify-start px-1.5 font-normal"
              onClick={() => run(instruction)}
            >
              <span className="w-5 rounded-chip bg-press text-caption text-text-2">
                {index + 1}
              </span>
              <span dir="auto" className="truncate">
                {label}
              </span>
            </Button>
          ))}
        </div>
      )}
      <div className="flex flex-col gap-1.5">
        <Label htmlFor={`${id}-text`}>What should change? (optional)</Label>
        <Input
          ref={field}
          id={`${id}-text`}
          aria-describedby={`${id}-hint`}
          autoComplete="off"
          maxLength={AI_ASSIST_INSTRUCTION_LIMIT}
          value={instruction}
          onChange={({ target }) => {
            typed.current = target.value
            setInstruction(target.value)
          }}
          className="h-8"
        />
        <p id={`${id}-hint`} className="text-caption text-text-3">
          For example: shorter, more formal. Leave it empty for a general improvement.
        </p>
      </div>
      <ModelField providers={providers} value={model} onChange={setChosen} />
      <Button ref={runButton} type="submit" size="sm">
        <Sparkles aria-hidden />
        Run
      </Button>
    </form>
  )
}
