/*
 * Shows what a chat would send, using a short fixed conversation. ChatOutcome adds the reader's
 * message, works out the tools on offer from the settings and the provider, and fits turns and
 * tools into one request before listing its instructions and messages. SummaryOutcome uses the
 * same conversation without the added message to show the request for a summary.
 */
import type { AiInstructionSet } from '../../../../../../shared/ai/instructions/instructionSet.ts'
import { type AiProviderId, LOCAL_AI_PROVIDER } from '../../../../../../shared/ai/providers.ts'
import type { AiStatus } from '../../../../../../shared/ai/status.ts'
import {
  localToolCategoriesOn,
  offeredToolsLine,
} from '../../../../../../shared/chat/offering/categories.ts'
import {
  chatToolsOffered,
  offeredToolKinds,
} from '../../../../../../shared/chat/offering/offered.ts'
import {
  chatTooLongMessage,
  fitChatRequest,
} from '../../../../../../shared/chat/requests/fitChatRequest.ts'
import { buildChatSummaryRequest } from '../../../../../../shared/chat/requests/summary.ts'
import type { ChatTurn } from '../../../../../../shared/chat/turns.ts'
import { useSettings } from '../../../../../foundation/state/useSettings.tsx'
import { usesSentence } from './choices.ts'
import { PreviewText, Refusal } from './PreviewText.tsx'

/**
 * Ends with the assistant's turn, so that the reader's message can follow as the next user turn.
 * SummaryOutcome uses the same turns, so a change here alters both previews.
 */
const SAMPLE: readonly ChatTurn[] = [
  { role: 'user', content: 'What should a weekly team update include?' },
  {
    role: 'assistant',
    content:
      'A good weekly update covers three things:\n\n- **Done:** what was finished.\n- **Next:** what comes next, and who owns it.\n- **Blocked:** anything waiting on someone else.',
  },
]
/**
 * The "it" refers to the sample answer above, so the two have to be changed together.
 */
const SAMPLE_FOLLOW_UP = 'Make it shorter, as one paragraph.'

interface ChatOutcomeProps {
  set: AiInstructionSet
  status: AiStatus
  provider: AiProviderId
  message: string
}

/** What one more message of a chat sends. */
export function ChatOutcome({ set, status, provider, message }: ChatOutcomeProps) {
  const { externalAccess, chatLocalTools } = useSettings().settings
  // Trimming only decides whether the box counts as empty. A real message goes on exactly as
  // typed, spaces included.
  const content = message.trim() ? message : SAMPLE_FOLLOW_UP
  const turns: ChatTurn[] = [...SAMPLE, { role: 'user', content }]
  // Only the user's turns serve as routing texts, so the sample question counts along with the new
  // message and the sample answer does not. While the status names no tool level for the local
  // model, 'small' is assumed.
  const tools = chatToolsOffered({
    local: provider === LOCAL_AI_PROVIDER,
    mode: externalAccess,
    localOn: localToolCategoriesOn(chatLocalTools, status.local.modelToolLevel ?? 'small'),
    routingTexts: turns.filter(({ role }) => role === 'user').map(({ content }) => content),
  })
  const kinds = offeredToolKinds(tools)
  // The tools have to be known before this step, because the library tools and the guides are
  // given to the fitting along with the turns.
  const request = fitChatRequest(set, provider, turns, {
    tools: kinds.library,
    guides: kinds.guides,
  })
  if (!request) return <Refusal>{chatTooLongMessage(provider)}</Refusal>

  // An omitted count of 1 reads "the oldest message", 2 reads "the 2 oldest messages", and 0 shows
  // nothing. The labels below number the messages of the request, starting from 1.
  const { scope, system, messages, omittedMessages: omitted, maxTokens } = request
  return (
    <>
      <p className="text-text-2">
        {usesSentence(scope)} The reply gets room for {maxTokens.toLocaleString()} tokens.
        {omitted > 0 &&
          ` Left out to fit: the ${omitted === 1 ? 'oldest message' : `${omitted} oldest messages`}.`}
      </p>
      <p className="text-text-2">{offeredToolsLine(tools)}</p>
      <PreviewText label="Instructions" text={system} />
      {messages.map(({ role, content }, index) => (
        <PreviewText
          // biome-ignore lint/suspicious/noArrayIndexKey: the turns never change their places
          key={index}
          label={`Message ${index + 1}: ${role === 'user' ? 'you' : 'the reply'}`}
          text={content}
        />
      ))}
    </>
  )
}

/** What the local model is asked when a conversation outgrows it. */
export function SummaryOutcome({ set }: { set: AiInstructionSet }) {
  // Depends on nothing but the set, so neither the chosen provider nor the typed message changes
  // this preview.
  const { system, user, maxTokens } = buildChatSummaryRequest(set, null, SAMPLE)
  return (
    <>
      <p className="text-text-2">
        Only the local model writes chat summaries, with its own instructions. When a chat grows
        past what it can read, it is sent the earliest messages not yet summarized, its answer is
        added to the chat's summary, and the summary is sent with each new message in their place.
        The summary gets room for {maxTokens.toLocaleString()} tokens.
      </p>
      <PreviewText label="Instructions" text={system} />
      <PreviewText label="Request" text={user} />
    </>
  )
}
