/*
 * Holds the choices of the preview in one column and shows the matching request in the other. The
 * state goes down to one of three outcome views, which work the request out from it. Assist
 * targets and chat previews share one select but not one state: a chosen chat preview covers the
 * target without replacing it. Choosing another target or block type also lets go of the picked
 * item, except when moving from one evaluation to another.
 */
import { type ReactNode, useId, useState } from 'react'
import type { AiInstructionSet } from '../../../../../../shared/ai/instructions/instructionSet.ts'
import { AI_ASSIST_INSTRUCTION_LIMIT } from '../../../../../../shared/ai/limits.ts'
import {
  type AiProviderId,
  configuredAiProviderChoices,
  startingAiProvider,
} from '../../../../../../shared/ai/providers.ts'
import { isBlockTarget } from '../../../../../../shared/ai/requests/assistRequest.ts'
import type { AiStatus } from '../../../../../../shared/ai/status.ts'
import { type AiAssistTarget, isEvaluationTarget } from '../../../../../../shared/ai/targets.ts'
import { apiClient } from '../../../../../foundation/api/apiClient.ts'
import { Input } from '../../../../../foundation/controls/Input.tsx'
import { Label } from '../../../../../foundation/controls/Label.tsx'
import { OptionSelect } from '../../../../../foundation/controls/OptionSelect.tsx'
import { Textarea } from '../../../../../foundation/controls/Textarea.tsx'
import { useAppData } from '../../../../../foundation/state/useAppData.tsx'
import { useSettings } from '../../../../../foundation/state/useSettings.tsx'
import { useAnswer } from '../../../../../foundation/useAnswer.ts'
import { SearchSelect } from '../../../../../library/SearchSelect.tsx'
import { AssistOutcome } from './AssistOutcome.tsx'
import { ChatOutcome, SummaryOutcome } from './ChatOutcome.tsx'
import {
  blockTypeChoices,
  type ChatPreview,
  itemsFor,
  PICKERS,
  type PreviewTarget,
  providerChoices,
  TARGET_CHOICES,
} from './choices.ts'

/**
 * Stands for "no type" inside the select only. It is swapped for the empty block type on the way
 * into the state and back again on the way out.
 */
const NO_TYPE = '__none__'
/**
 * Means that no item is picked. It has to differ from every real id, so that looking it up among
 * the items finds nothing.
 */
const NEW_ITEM = '__new__'

interface PreviewFormProps {
  set: AiInstructionSet
  status: AiStatus
}

export function PreviewForm({ set, status }: PreviewFormProps) {
  const { ai } = useSettings().settings
  const { blocks, prompts, config } = useAppData()
  const [target, setTarget] = useState<AiAssistTarget>('block')
  /** While one is chosen it is shown in place of the target, which is kept. */
  const [chat, setChat] = useState<ChatPreview | null>(null)
  const [blockType, setBlockType] = useState('Role')
  // The function runs only for the first render. A default provider changed afterwards does not
  // move a choice already made here.
  const [provider, setProvider] = useState(() =>
    startingAiProvider(
      configuredAiProviderChoices((id) => status.providers[id].configured),
      ai.defaultProvider,
    ),
  )
  const [pickedId, setPickedId] = useState(NEW_ITEM)
  // The name and text may come from a picked item, while the instruction is only ever typed. That
  // is why picking and letting go replace the first two and keep the third.
  const [typed, setTyped] = useState({ name: '', text: '', instruction: '' })
  const [message, setMessage] = useState('')

  const isEvaluation = isEvaluationTarget(target)
  // Embedded blocks are fetched for their own target alone; the others get an empty list without a
  // call. The dependency is the comparison and not the target, so switching between two other
  // targets does not change it. Until an answer is there, the list is empty.
  const { answer: embedded = [] } = useAnswer(
    async () => (target === 'embeddedBlock' ? apiClient.blocks.getEmbedded() : []),
    [target === 'embeddedBlock', prompts],
  )
  const items = itemsFor(target, blockType, { blocks, embedded, prompts })
  // An evaluation needs an item, so an id that is not in the list falls back to the first one, and
  // to undefined when the list is empty. A rewrite has no fallback and works from the typed
  // fields. pickedId itself stays as it was.
  const picked = items.find(({ id }) => id === pickedId) ?? (isEvaluation ? items[0] : undefined)
  const picker = PICKERS[target]

  // Clears the name and text only when they belong to a picked item, so what was typed for a new
  // one survives. An evaluation does not fill these fields, so leaving one does not empty them
  // either.
  function letGo() {
    if (pickedId !== NEW_ITEM && !isEvaluation) setTyped({ ...typed, name: '', text: '' })
    setPickedId(NEW_ITEM)
  }
  function changeTarget(next: PreviewTarget) {
    // A chat choice touches nothing but chat, so the target and the picked item stay as they are
    // until a target is chosen again.
    if (next === 'chat' || next === 'chatSummary') return setChat(next)
    setChat(null)
    // Two evaluations may share the picked item, so it is kept between them; if the new list lacks
    // it, the first item is shown. isEvaluation still describes the target being left, here and
    // inside letGo.
    if (!(isEvaluation && isEvaluationTarget(next))) letGo()
    setTarget(next)
  }
  // NEW_ITEM matches nothing in the list, so choosing it empties the name and text. An evaluation
  // stops before that, because its content is read through the API and not taken from the typed
  // fields.
  function pick(id: string) {
    setPickedId(id)
    if (isEvaluation) return
    const { name = '', text = '' } = items.find((item) => item.id === id) ?? {}
    setTyped({ ...typed, name, text })
  }

  // The item picker is left out when it would have nothing to offer, neither a new item nor an
  // existing one. The column of fields and the outcome both go by `chat` first, so a kept target
  // does not show through while a chat preview is chosen.
  return (
    // Where there is room for two columns, each scrolls by itself.
    <div className="-mx-5 grid border-y max-[800px]:shrink-0 min-[800px]:min-h-0 min-[800px]:grid-cols-[320px_minmax(0,1fr)] min-[800px]:grid-rows-[minmax(0,1fr)]">
      <div className="flex flex-col gap-3.5 px-5 py-4 min-[800px]:scrolls-5 min-[800px]:border-r">
        <Choice
          label="Working on"
          value={chat ?? target}
          onChange={changeTarget}
          options={TARGET_CHOICES}
        />
        <div className="flex gap-3 empty:hidden *:flex-1">
          {!chat && isBlockTarget(target) && (
            <Choice
              label="Block type"
              value={blockType || NO_TYPE}
              onChange={(type) => {
                // The list of items depends on the block type, so the pick is dropped along with
                // the old type. Otherwise the fields could keep the text of an item that is no
                // longer in the list.
                letGo()
                setBlockType(type === NO_TYPE ? '' : type)
              }}
              options={[
                ...blockTypeChoices(config.blockTypes, blocks).map((type) => ({
                  value: type,
                  label: type,
                })),
                { value: NO_TYPE, label: 'No type' },
              ]}
            />
          )}
          {chat !== 'chatSummary' && (
            <Choice<AiProviderId>
              label="Provider"
              value={provider}
              onChange={setProvider}
              options={providerChoices(status).map(({ id, label }) => ({ value: id, label }))}
            />
          )}
        </div>
        {!chat && (picker.newItem || items.length > 0) && (
          <Field label={picker.label} note={picker.help}>
            {(id) => (
              <SearchSelect
                id={id}
                noun={picker.label}
                value={picked?.id ?? null}
                label={picked?.label ?? picker.newItem ?? ''}
                choices={() => [
                  ...(picker.newItem ? [{ id: null, label: picker.newItem }] : []),
                  ...items,
                ]}
                onChange={(id) => pick(id ?? NEW_ITEM)}
              />
            )}
          </Field>
        )}
        {!chat && !isEvaluation && (
          <>
            <Field label="Name">
              {(id) => (
                <Input
                  id={id}
                  autoComplete="off"
                  value={typed.name}
                  onChange={(event) => setTyped({ ...typed, name: event.target.value })}
                />
              )}
            </Field>
            <Field
              label="Instruction"
              note="The instruction is what you would type into AI assist's box. It can be empty."
            >
              {(id) => (
                <Input
                  id={id}
                  autoComplete="off"
                  maxLength={AI_ASSIST_INSTRUCTION_LIMIT}
                  value={typed.instruction}
                  onChange={(event) => setTyped({ ...typed, instruction: event.target.value })}
                />
              )}
            </Field>
            <Field
              label="Text"
              note="Leave the name and text empty to see a request to write from nothing."
            >
              {(id) => (
                <Textarea
                  id={id}
                  spellCheck={false}
                  value={typed.text}
                  onChange={(event) => setTyped({ ...typed, text: event.target.value })}
                  className="max-h-60 min-h-24 resize-y"
                />
              )}
            </Field>
          </>
        )}
        {chat === 'chat' && (
          <Field
            label="Your message"
            note="The two earlier messages are an example conversation. Leave the box empty to see the example's own last message."
          >
            {(id) => (
              <Textarea
                id={id}
                spellCheck={false}
                value={message}
                onChange={(event) => setMessage(event.target.value)}
              />
            )}
          </Field>
        )}
      </div>
      <div
        aria-live="polite"
        className="flex min-w-0 flex-col gap-3 px-5 py-4 min-[800px]:scrolls-5"
      >
        {chat === null && (
          <AssistOutcome
            set={set}
            target={target}
            provider={provider}
            blockType={blockType}
            picked={picked}
            typed={typed}
          />
        )}
        {chat === 'chat' && (
          <ChatOutcome set={set} status={status} provider={provider} message={message} />
        )}
        {chat === 'chatSummary' && <SummaryOutcome set={set} />}
      </div>
    </div>
  )
}

/**
 * Generic over the values, so that onChange hands back the same narrow type that the options hold
 * and setters can be passed in without a cast.
 */
interface ChoiceProps<Value extends string> {
  label: string
  value: Value
  onChange: (value: Value) => void
  options: readonly { value: Value; label: string }[]
  note?: string
}

function Choice<Value extends string>(props: ChoiceProps<Value>) {
  const { label, value, onChange, options, note } = props
  return (
    <Field label={label} note={note}>
      {(id) => <OptionSelect id={id} value={value} options={options} onChange={onChange} />}
    </Field>
  )
}

interface FieldProps {
  label: string
  /**
   * undefined is spelled out so that Choice can pass its own note on, whether or not it was given
   * one.
   */
  note?: string | undefined
  /**
   * A function, because Field makes the id itself. The control has to put that id on its element,
   * or the label would point at nothing.
   */
  children: (id: string) => ReactNode
}

function Field({ label, note, children }: FieldProps) {
  const id = useId()
  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      <Label htmlFor={id}>{label}</Label>
      {children(id)}
      {note && <p className="text-caption text-text-3">{note}</p>}
    </div>
  )
}
