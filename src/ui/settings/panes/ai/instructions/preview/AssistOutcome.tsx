/*
 * Works out the request that AI assist would make for the chosen target and shows its two texts,
 * or says why there is none. An evaluation first reads the picked item through the API, while a
 * rewrite is built from the typed fields and, for block targets, the user's own examples. Both
 * paths end in fitAssistRequest and share the Request view, and both turn a missing result into
 * the same refusal.
 */
import type { AiInstructionSet } from '../../../../../../shared/ai/instructions/instructionSet.ts'
import { AI_ASSIST_NAME_LIMIT, aiAssistTextLimit } from '../../../../../../shared/ai/limits.ts'
import type { AiProviderId } from '../../../../../../shared/ai/providers.ts'
import {
  evaluationRequestOptions,
  isBlockTarget,
} from '../../../../../../shared/ai/requests/assistRequest.ts'
import {
  type FittedAssistRequest,
  fitAssistRequest,
  LOCAL_TOO_LONG_MESSAGE,
} from '../../../../../../shared/ai/requests/fitAssistRequest.ts'
import {
  chooseOwnExamples,
  ownExamplesSummary,
} from '../../../../../../shared/ai/requests/ownExamples.ts'
import {
  type AiAssistTarget,
  type AiEvaluationTarget,
  isEvaluationTarget,
} from '../../../../../../shared/ai/targets.ts'
import { cutText } from '../../../../../../shared/cutText.ts'
import { apiClient } from '../../../../../foundation/api/apiClient.ts'
import { useAppData } from '../../../../../foundation/state/useAppData.tsx'
import { useAnswer } from '../../../../../foundation/useAnswer.ts'
import { type PickedItem, usesSentence } from './choices.ts'
import { PreviewText, Refusal } from './PreviewText.tsx'

interface AssistOutcomeProps {
  set: AiInstructionSet
  target: AiAssistTarget
  provider: AiProviderId
  blockType: string
  /**
   * An evaluation cannot do without it. A rewrite takes its texts from typed and uses this only
   * for the ids that go into choosing examples.
   */
  picked: PickedItem | undefined
  typed: { name: string; text: string; instruction: string }
}

/** The request of a rewrite or an evaluation, or why there would be none. */
export function AssistOutcome({ target, ...props }: AssistOutcomeProps) {
  // The two paths are separate components because each calls its own hooks, which must not depend
  // on a condition. target is taken out of the props so that this test narrows its type for both.
  if (!isEvaluationTarget(target)) return <RewriteOutcome target={target} {...props} />
  if (props.picked) return <EvaluationOutcome {...props} target={target} picked={props.picked} />
  return (
    <p role="status">
      You have no blocks or prompts yet. Make one, then choose it here to see how it is evaluated.
    </p>
  )
}

function RewriteOutcome({
  set,
  target,
  provider,
  blockType,
  picked,
  typed,
}: AssistOutcomeProps & { target: Exclude<AiAssistTarget, AiEvaluationTarget> }) {
  const { blocks } = useAppData()
  const limit = aiAssistTextLimit(target)
  // Measured on the text as typed, spaces included, and before any examples are chosen. A text of
  // exactly the limit still passes.
  if (typed.text.length > limit) {
    return (
      <Refusal>
        AI assist works on text up to {limit.toLocaleString()} characters. Shorten the text and try
        again.
      </Refusal>
    )
  }
  // Targets that are not blocks get no examples. The picked id is given as the block being edited
  // for the 'block' target alone; other block targets pass null, though the library id goes along
  // for them as well.
  const examples = isBlockTarget(target)
    ? chooseOwnExamples(set, blocks, {
        blockType,
        editingId: target === 'block' ? (picked?.id ?? null) : null,
        libraryId: picked?.libraryId ?? null,
      })
    : []
  // The name has to come after the spread of typed, or the untrimmed, uncut name would replace it.
  // The block type is spread in only for block targets, so the key is absent for the rest.
  const request = fitAssistRequest(set, {
    target,
    provider,
    ...typed,
    name: cutText(typed.name.trim(), AI_ASSIST_NAME_LIMIT),
    ...(isBlockTarget(target) && { blockType }),
    ownExamples: examples.map(({ text }) => text),
  })
  if (!request) return <Refusal>{LOCAL_TOO_LONG_MESSAGE}</Refusal>
  // The fitted request may hold fewer examples than were chosen, and only those kept are named.
  // With three chosen and a count of 2, the first two names are shown.
  const names = examples.slice(0, request.ownExamples).map(({ name }) => name)
  return (
    <Request
      request={request}
      examples={isBlockTarget(target) ? ownExamplesSummary(set.ownExamples.enabled, names) : ''}
    />
  )
}

function EvaluationOutcome({
  set,
  target,
  provider,
  picked,
}: AssistOutcomeProps & { target: AiEvaluationTarget; picked: PickedItem }) {
  const { blocks, prompts } = useAppData()
  // blocks and prompts are listed although the callback does not use them, so that a change to the
  // library reads the evaluation again.
  const { answer, problem } = useAnswer(
    () => apiClient[picked.kind === 'block' ? 'blocks' : 'prompts'].evaluation(picked.id),
    [picked.id, picked.kind, blocks, prompts],
    'This item could not be read.',
  )
  // Tested before the missing answer, since a failed read without one would otherwise go on saying
  // that the item is being read.
  if (problem) return <Refusal>{problem}</Refusal>
  if (!answer) return <p role="status">Reading the item…</p>
  const request = fitAssistRequest(set, evaluationRequestOptions(target, provider, answer))
  return request ? <Request request={request} /> : <Refusal>{LOCAL_TOO_LONG_MESSAGE}</Refusal>
}

/**
 * These phrases end up in the middle of a sentence, so they start in lower case. The keys are the
 * names found in a request's dropped list.
 */
const LEFT_OUT = { ownExamples: 'your own examples', workedExample: 'the worked example' }

function Request({ request, examples = '' }: { request: FittedAssistRequest; examples?: string }) {
  const { scope, system, user, dropped } = request
  // With both parts dropped this reads "your own examples and the worked example". With none it is
  // empty, and the whole sentence stays away.
  const leftOut = dropped.map((part) => LEFT_OUT[part]).join(' and ')
  return (
    <>
      <p className="text-text-2">
        {usesSentence(scope)}
        {examples}
        {leftOut && ` Left out to fit the local model's room: ${leftOut}.`}
      </p>
      <PreviewText label="Instructions" text={system} />
      <PreviewText label="Request" text={user} />
    </>
  )
}
