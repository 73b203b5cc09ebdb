import { createContext, type ReactNode, use, useEffect, useEffectEvent, useState } from 'react'
import type { AssistStreamEvent } from '../../shared/ai/assistEvents.ts'
import { AI_ASSIST_NAME_LIMIT, aiAssistTextLimit } from '../../shared/ai/limits.ts'
import {
  type AiProviderChoice,
  type AiProviderId,
  configuredAiProviderChoices,
  LOCAL_AI_PROVIDER,
  missingChoice,
  needsFirstUseNotice,
  registeredModels,
  startingAiProvider,
  withAcknowledgedProvider,
} from '../../shared/ai/providers.ts'
import type { AiStatus } from '../../shared/ai/status.ts'
import { cutText } from '../../shared/cutText.ts'
import type { AiAssistBody } from '../../shared/schemas/ai.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { problemSentence } from '../foundation/api/problemSentence.ts'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { useFeature, useSettings } from '../foundation/state/useSettings.tsx'
import { useSettingsSynced } from '../foundation/state/windowEvents.ts'
import { useLatestCallback } from '../foundation/useLatestCallback.ts'
import { type AssistNotice, AssistNoticeDialog } from './AssistNoticeDialog.tsx'
import { type AssistProblem, AssistProblemCard } from './AssistProblemCard.tsx'
import { localModelDisplayName } from './modelNames.ts'

/** Why a request is aborted whose answer nobody is there to see. */
export const LEFT = 'left'

const STOPPED = 'You left before its answer was there. Go back to the text to ask again.'
const FAILED = "AI assist couldn't finish. Check your connection and try again."

interface AiAssist {
  /** The feature is on, and a provider is set up. */
  available: boolean
  anyConfigured: boolean
  /** Those that are set up. */
  providers: readonly AiProviderChoice[]
  /** The one that a request uses when it names none. */
  defaultProvider: AiProviderId
  /** Null until it was first read. */
  status: AiStatus | null
  /** Takes over what another call has answered. */
  applyStatus(status: AiStatus): void
  refreshStatus(): Promise<void>
  /** Never fails: the person is told, and the caller gets an "error" event. */
  requestStream(body: AssistBody, options: AssistOptions): Promise<void>
  /** False: the person doesn't want another provider to answer a new chat in place of their default. */
  mayBeginChat(): Promise<boolean>
  reportOutcome(runId: string, outcome: 'accepted' | 'discarded'): void
  openAiSettings(): void
}

type AssistFailure = Extract<AssistStreamEvent, { type: 'error' }>
type AssistBody = Omit<AiAssistBody, 'stream'>

interface AssistOptions {
  signal: AbortSignal
  onEvent: (event: AssistStreamEvent) => void
  /** What the question before the first sending calls the text. */
  noticeSubject?: string
}

const AiAssistContext = createContext<AiAssist | null>(null)

/** Null outside the provider, as in a test of a single part. */
export function useAiAssist(): AiAssist | null {
  return use(AiAssistContext)
}

/** What the whole window knows of AI, and the one place from which it asks for rewrites. */
export function AiAssistProvider({ children }: { children: ReactNode }) {
  const { settings, updateSettings } = useSettings()
  const { openSettings } = useNavigation()
  const isFeatureOn = useFeature('aiAssist')
  const [status, setStatus] = useState<AiStatus | null>(null)
  const [problem, setProblem] = useState<AssistProblem | null>(null)
  const [notice, setNotice] = useState<AssistNotice | null>(null)

  async function refreshStatus() {
    await apiClient.ai.status().then(setStatus, () => {})
  }
  useSettingsSynced(refreshStatus)
  const readStatus = useEffectEvent(refreshStatus)
  useEffect(() => void readStatus(), [])

  const local = status?.local
  const providers = configuredAiProviderChoices(
    (id) => status?.providers[id].configured ?? false,
    (id) =>
      id === LOCAL_AI_PROVIDER
        ? (status?.providers.local.models ?? [])
        : registeredModels(settings.ai, id),
    (id) => {
      const name = id === LOCAL_AI_PROVIDER ? local?.modelName : undefined
      const displayName = name && localModelDisplayName(name, local)
      return displayName ? { [name]: displayName } : undefined
    },
  )
  const defaultProvider = startingAiProvider(providers, settings.ai.defaultProvider)

  const isUsable = (id: AiProviderId) => providers.some((choice) => choice.id === id)

  // A request asks for the settings as they are when it runs.
  const mayBeSent = useLatestCallback((provider: AiProviderId, subject: string) => {
    const { ai } = settings
    if (!needsFirstUseNotice(provider, ai, isUsable)) return Promise.resolve(true)
    const { promise, resolve } = Promise.withResolvers<boolean>()
    setNotice({
      provider,
      insteadOf: missingChoice(ai, isUsable),
      subject,
      answer(isSent, isLastTime) {
        setNotice(null)
        if (isSent && isLastTime) {
          updateSettings((latest) => ({
            ai: withAcknowledgedProvider(latest.ai, provider, isUsable),
          })).catch(() => {})
        }
        resolve(isSent)
      },
    })
    return promise
  })

  function mayBeginChat(): Promise<boolean> {
    if (missingChoice(settings.ai, isUsable) === null) return Promise.resolve(true)
    return mayBeSent(defaultProvider, 'chat')
  }

  async function requestStream(
    body: AssistBody,
    { signal, onEvent, noticeSubject }: AssistOptions,
  ) {
    const provider = body.provider ?? defaultProvider
    const limit = aiAssistTextLimit(body.target)
    if ((body.text ?? '').length > limit) {
      const text = `AI assist works on text up to ${limit.toLocaleString()} characters. Shorten the text and try again.`
      return setProblem({ text })
    }
    if (!(await mayBeSent(provider, noticeSubject ?? subjectOf(body)))) return
    setProblem(null)

    let hasEnded = false
    function fail(event: Omit<AssistFailure, 'type'>) {
      hasEnded = true
      setProblem({ text: event.message })
      onEvent({ type: 'error', ...event })
    }
    try {
      const name = cutText(body.name?.trim() ?? '', AI_ASSIST_NAME_LIMIT)
      await apiClient.ai.assistStream(
        { ...body, provider, ...(name && { name }) },
        {
          signal,
          onEvent(event) {
            if (event.type === 'error') return fail({ ...event, message: event.message || FAILED })
            if (event.type === 'done') hasEnded = true
            onEvent(event)
          },
        },
      )
      if (!hasEnded && !signal.aborted) fail({ status: 0, message: FAILED })
      if (!hasEnded && signal.reason === LEFT) setProblem({ text: STOPPED, isStopped: true })
    } catch (error) {
      if (!hasEnded) fail({ status: 0, message: problemSentence(error, FAILED) })
    }
  }

  function openAiSettings() {
    setProblem(null)
    openSettings({ pane: 'ai', section: 'ai-providers' })
  }

  return (
    <AiAssistContext
      value={{
        available: isFeatureOn && providers.length > 0,
        anyConfigured: providers.length > 0,
        providers,
        defaultProvider,
        status,
        applyStatus: setStatus,
        refreshStatus,
        requestStream,
        mayBeginChat,
        reportOutcome(runId, outcome) {
          // Without it, the log says that nobody decided.
          apiClient.ai.setRunOutcome(runId, outcome).catch(() => {})
        },
        openAiSettings,
      }}
    >
      {children}
      <AssistNoticeDialog notice={notice} />
      <AssistProblemCard
        problem={problem}
        onDismiss={() => setProblem(null)}
        onOpenSettings={openAiSettings}
      />
    </AiAssistContext>
  )
}

function subjectOf({ target, itemKind }: AssistBody): string {
  switch (target) {
    case 'markdownDoc':
      return 'document'
    case 'staticPrompt':
      return 'prompt'
    case 'grade':
    case 'privacy':
      return itemKind === 'block' ? 'block' : 'prompt'
  }
  return 'block'
}
