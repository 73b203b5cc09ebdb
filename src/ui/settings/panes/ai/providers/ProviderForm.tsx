/*
 * Draws the form for one provider: a server address where the provider needs one, the API key, the
 * models, and the buttons to save, test and remove. What is typed and what the buttons do live in
 * the `form` object from the caller; the components here read it and call its functions, so
 * closing the form loses no text. Save is the form's submit button, so pressing Enter in a field
 * takes the same path as a click.
 */
import { Plus, X } from 'lucide-react'
import { type FormEvent, type ReactNode, useEffect, useId, useRef } from 'react'
import { AI_PROVIDERS, type AiProviderId } from '../../../../../shared/ai/providers.ts'
import type { AiProviderStatus } from '../../../../../shared/ai/status.ts'
import { Button } from '../../../../foundation/controls/Button.tsx'
import { cn } from '../../../../foundation/controls/cn.ts'
import { IconButton } from '../../../../foundation/controls/IconButton.tsx'
import { Input } from '../../../../foundation/controls/Input.tsx'
import { focusBefore } from '../../../../foundation/controls/keepFocus.ts'
import { Label } from '../../../../foundation/controls/Label.tsx'
import { RowStatus } from '../../../../foundation/settings/RowStatus.tsx'
import type { ProviderFormState } from './useProviderSetup.ts'

/**
 * Appears in the note under the address and isn't filled in for the person.
 */
const ADDRESS_EXAMPLE = 'http://localhost:11434/v1'
const MODEL_NAME_MAX = 200

/**
 * Spread into the address, key and model inputs, where the browser's spelling marks and
 * suggestions would be in the way of exact strings.
 */
const AS_TYPED = { spellCheck: false, autoComplete: 'off' }

interface ProviderFormProps {
  id: AiProviderId
  status: AiProviderStatus
  form: ProviderFormState
}

export function ProviderForm({ id, status, form }: ProviderFormProps) {
  const element = useRef<HTMLFormElement>(null)
  // Runs once each time the form is opened. The first input is the address where there is one,
  // otherwise the key. Scrolling comes after the focus, which may itself scroll, but just as far
  // as that input.
  useEffect(() => {
    element.current?.querySelector('input')?.focus()
    element.current?.scrollIntoView({ block: 'nearest' }) // down to its buttons
  }, [])
  const { busy, canSave } = form

  function submit(event: FormEvent) {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    // The Save button's `disabled` stays false while a save runs, so the check on busy is what
    // keeps a second submit from starting another one.
    if (canSave && !busy) void form.save()
  }
  // Each button shows busy for its own action and is disabled during the others: while a test
  // runs, Save and Remove are disabled. Testing also needs a provider that is already configured,
  // whatever is typed in the form.
  return (
    <form ref={element} onSubmit={submit} className="mt-2 flex max-w-110 flex-col gap-3 pb-1.5">
      {AI_PROVIDERS[id].requiresBaseUrl && (
        <Field
          label="Server address"
          note={`The server's full address, starting with http:// or https://, for example ${ADDRESS_EXAMPLE}.`}
        >
          {(props) => (
            <Input
              {...props}
              {...AS_TYPED}
              value={form.baseUrl}
              onChange={(event) => form.setBaseUrl(event.target.value)}
            />
          )}
        </Field>
      )}
      <Field label="API key" note={keyNote(id, status)}>
        {(props) => (
          <Input
            {...props}
            {...AS_TYPED}
            type="password"
            value={form.key}
            onChange={(event) => form.setKey(event.target.value)}
          />
        )}
      </Field>
      <ModelFields id={id} form={form} />
      <div className="flex gap-2">
        <Button
          type="submit"
          size="sm"
          busy={busy === 'save'}
          disabled={(!canSave && busy !== 'save') || (busy !== null && busy !== 'save')}
        >
          Save
        </Button>
        <Button
          variant="outline"
          size="sm"
          busy={busy === 'test'}
          disabled={!status.configured || (busy !== null && busy !== 'test')}
          onClick={form.test}
        >
          {busy === 'test' ? 'Testing…' : 'Test connection'}
        </Button>
        {status.configured && (
          <Button
            variant="ghost"
            size="sm"
            busy={busy === 'remove'}
            disabled={busy !== null && busy !== 'remove'}
            onClick={form.remove}
            className="ml-auto"
          >
            Remove
          </Button>
        )}
      </div>
      <RowStatus message={form.message} />
    </form>
  )
}

function ModelFields({ id, form }: Pick<ProviderFormProps, 'id' | 'form'>) {
  const { models, selected } = form
  const labelId = useId()
  const { defaultModel, modelPlaceholder } = AI_PROVIDERS[id]
  // Three parts, with the empty ones filtered out when they are joined. While the first name is
  // blank the first part says what is used instead or, where the provider has no default model,
  // gives an example to type.
  const note = [
    models[0]?.name.trim()
      ? ''
      : defaultModel
        ? `Left empty, ${defaultModel} is used.`
        : `Type the name of a model on your server, for example ${modelPlaceholder}.`,
    'The first model is used unless you choose another.',
    models.length > 1 ? 'Test connection tries the highlighted model.' : '',
  ]
  // The first row has no remove button, so the list can't be emptied from here. Focusing a row
  // selects it, and the highlight shows from two rows up. Rows are keyed by their id and not by
  // position, so removing one in the middle leaves the inputs of the others in place.
  return (
    <fieldset aria-labelledby={labelId} className="flex min-w-0 flex-col gap-1.5">
      <span id={labelId} className="text-caption font-strong">
        Models
      </span>
      {models.map((row, index) => (
        <div key={row.id} className="flex items-center gap-1">
          <Input
            {...AS_TYPED}
            // One that was just added.
            autoFocus={index > 0 && row.name === ''}
            aria-label={index === 0 ? 'Models' : `Model ${index + 1}`}
            maxLength={MODEL_NAME_MAX}
            value={row.name}
            onChange={(event) => form.changeModel(row.id, event.target.value)}
            onFocus={() => form.select(row.id)}
            className={cn(
              'max-w-100',
              row.id === selected && models.length > 1 && 'border-accent bg-tint',
            )}
          />
          {index > 0 && (
            <IconButton
              label={`Remove model ${index + 1}`}
              hint="Remove this model"
              onClick={(event) => {
                // Has to come before the removal: the button that was pressed goes away with its
                // row, and the focus would be lost with it.
                focusBefore(event.currentTarget.parentElement)
                form.removeModel(row.id)
              }}
            >
              <X aria-hidden />
            </IconButton>
          )}
        </div>
      ))}
      <p className="text-caption text-text-3">{note.filter(Boolean).join(' ')}</p>
      <Button variant="ghost" size="row" onClick={form.addModel} className="-ml-2.5 self-start">
        <Plus aria-hidden />
        Add model
      </Button>
    </fieldset>
  )
}

interface FieldProps {
  label: string
  note: string
  /**
   * A function, so that Field can make the ids while the caller picks the input. The caller has to
   * spread these props onto it, or the label and the note lose their link to the input.
   */
  children: (props: { id: string; 'aria-describedby': string }) => ReactNode
}

function Field({ label, note, children }: FieldProps) {
  const id = useId()
  const noteId = `${id}-note`
  return (
    <div className="flex flex-col gap-1.5">
      <Label htmlFor={id}>{label}</Label>
      {children({ id, 'aria-describedby': noteId })}
      <p id={noteId} className="text-caption text-text-3">
        {note}
      </p>
    </div>
  )
}

/**
 * The order of the cases matters. A saved key with a hint is named first, even where a key is
 * optional. A provider that needs no key then reads 'Optional', also when it is configured, so the
 * last two texts are for providers that require one.
 */
function keyNote(id: AiProviderId, { configured, keyHint }: AiProviderStatus): string {
  if (configured && keyHint) return `Saved key ending in ${keyHint}. Paste a new key to replace it.`
  if (!AI_PROVIDERS[id].requiresKey) return 'Optional. Leave it empty if your server needs no key.'
  return configured
    ? 'Saved. Paste a new key to replace it.'
    : 'Paste the API key from your account on the provider’s website.'
}
