/*
 * Holds the state behind the local model's card: the last status, the hardware report, the open
 * question and the action under way. A first read fills it, then polling renews the status while a
 * download runs or a model is installed. Actions go through act, which names the step and hands
 * the request to a shared runner; the statuses they return pass through take, so that AI assist
 * elsewhere in the window gets them too. A download whose licence isn't accepted stops at a
 * question, and acceptLicence carries on from there.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type {
  HardwareReport,
  LocalModelInfo,
  LocalModelOffer,
} from '../../../../../shared/ai/localModel.ts'
import type { AiStatus } from '../../../../../shared/ai/status.ts'
import { useAiAssist } from '../../../../assist/useAiAssist.tsx'
import { apiClient } from '../../../../foundation/api/apiClient.ts'
import { problemSentence } from '../../../../foundation/api/problemSentence.ts'
import { useSettings } from '../../../../foundation/state/useSettings.tsx'
import { useRequest } from '../../../../foundation/useRequest.ts'
import { localModelState } from './state.ts'
import { needsDownloadConfirmation } from './texts.ts'

/**
 * Has a key for each state in which the hook polls; a download is followed ten times as often as
 * an installed model.
 */
const POLL_MS = { downloading: 500, installed: 5000 }

type Step = 'download' | 'cancel' | 'remove'

export type LocalModelQuestion =
  | { kind: 'confirm'; offer: LocalModelOffer }
  | { kind: 'licence'; name: string | undefined; info: LocalModelInfo }
  | { kind: 'remove' }

export type LocalModelControl = ReturnType<typeof useLocalModel>

/** What is known of the model on this computer, and what the person can do about it. */
export function useLocalModel() {
  const assist = useAiAssist()
  const { settings, reloadSettings } = useSettings()
  const [status, setStatus] = useState<AiStatus | null>(null)
  const [hardware, setHardware] = useState<HardwareReport | null>(null)
  /** Of the default model, while that is the only one on offer. */
  const [info, setInfo] = useState<LocalModelInfo | null>(null)
  const [loadProblem, setLoadProblem] = useState('')
  const { run, running, problem, setProblem } = useRequest()
  // Isn't cleared when an action ends, so it counts only together with `running`.
  const [step, setStep] = useState<Step | null>(null)
  /** The one thing that is under way. */
  const busy = running ? step : null
  const [question, setQuestion] = useState<LocalModelQuestion | null>(null)
  /** The model last asked for; null for the default one. */
  const [chosen, setChosen] = useState(settings.localModelChoice)

  const local = status?.local
  const state = local && localModelState(local)
  const offers = local?.available ?? []

  const readFirst = useEffectEvent(async (stop: AbortSignal) => {
    try {
      // Both or neither: if one request fails, status and hardware both stay null and loadProblem
      // is set.
      const [status, hardware] = await Promise.all([
        apiClient.ai.status({ models: true }),
        apiClient.ai.local.hardware(),
      ])
      if (stop.aborted) return
      setStatus(status)
      setHardware(hardware)
      const { installed, available = [] } = status.local
      if (!installed && available.length <= 1) await readInfo()
    } catch (error) {
      if (!stop.aborted) setLoadProblem(problemSentence(error, 'Could not load.'))
    }
  })
  useEffect(() => {
    const stop = new AbortController()
    void readFirst(stop.signal)
    return () => stop.abort()
  }, [])

  /** Without it only the size is missing. */
  async function readInfo() {
    // The rejection is swallowed here, so a failed read doesn't turn a finished removal into an
    // error.
    await apiClient.ai.local.info().then(setInfo, () => {})
  }

  /** The whole window goes by what an action has answered. */
  function take(next: AiStatus) {
    setStatus(next)
    assist?.applyStatus(next)
  }

  const follow = useEffectEvent(async (stop: AbortSignal) => {
    const next = await apiClient.ai.status({ models: true })
    if (stop.aborted) return
    // Only the poll that finds the download over goes past this point, to tell the whole window
    // and reload the settings. Other polls renew just this hook's status.
    if (state !== 'downloading' || localModelState(next.local) === 'downloading') {
      return setStatus(next)
    }
    take(next)
    // The back end has written down which model is there now.
    await reloadSettings()
  })
  // Runs again when the state changes, so the timer switches from 500 to 5000 ms once a download
  // has become an installed model, and stops in the other states.
  useEffect(() => {
    if (state !== 'downloading' && state !== 'installed') return
    const stop = new AbortController()
    // One that fails leaves what is shown; the next one catches up.
    const timer = setInterval(() => follow(stop.signal).catch(() => {}), POLL_MS[state])
    // Clearing the timer doesn't stop a request already sent; the abort makes follow drop its
    // answer.
    return () => {
      clearInterval(timer)
      stop.abort()
    }
  }, [state])

  function act(next: Step, request: () => Promise<void>, otherwise: string) {
    setStep(next)
    return run(async () => {
      try {
        await request()
      } catch (error) {
        // A failure closes the open question, and is thrown on so that run still sees it.
        setQuestion(null)
        throw error
      }
    }, otherwise)
  }

  // Moves the choice before the back end answers and puts the former one back on failure. It
  // doesn't call act itself, since both callers already run inside it.
  async function begin(name: string | undefined) {
    const former = chosen
    setChosen(name ?? null)
    try {
      take(await apiClient.ai.local.download(name))
    } catch (error) {
      setChosen(former)
      throw error
    }
  }

  const NOT_STARTED = "The download couldn't start. Try again."

  function download(name?: string) {
    return act(
      'download',
      async () => {
        // The info held is that of the default model, so it is reused only when no name is given;
        // a named model is asked about each time.
        const facts = (!name && info) || (await apiClient.ai.local.info(name))
        if (!name) setInfo(facts)
        if (facts.licenceAccepted) return begin(name)
        // The action ends here without a download. The name is kept in the question so that
        // accepting goes on with the same model.
        setQuestion({ kind: 'licence', name, info: facts })
      },
      NOT_STARTED,
    )
  }

  return {
    status,
    hardware,
    info,
    loadProblem,
    state,
    offers,
    chosen,
    busy,
    problem,
    question,
    download,
    /** From the list; some models have a question first. */
    choose(offer: LocalModelOffer) {
      setProblem('')
      if (needsDownloadConfirmation(offer)) return setQuestion({ kind: 'confirm', offer })
      void download(offer.name)
    },
    acceptLicence(name: string | undefined) {
      return act(
        'download',
        async () => {
          // The order matters: the acceptance has to be through before the question closes and the
          // download begins.
          const accepted = await apiClient.ai.local.acceptLicence(name)
          if (!name) setInfo(accepted)
          setQuestion(null)
          await begin(name)
        },
        NOT_STARTED,
      )
    },
    cancel() {
      return act(
        'cancel',
        async () => take(await apiClient.ai.local.cancelDownload()),
        "The download couldn't be stopped. Try again.",
      )
    },
    askToRemove() {
      setProblem('')
      setQuestion({ kind: 'remove' })
    },
    remove() {
      return act(
        'remove',
        async () => {
          take(await apiClient.ai.local.remove())
          setChosen(null)
          setQuestion(null)
          // `offers` is the list from the render in which remove was called, not from the status
          // just taken.
          if (offers.length <= 1) await readInfo()
        },
        "The local model couldn't be removed. Try again.",
      )
    },
    // Does nothing while an action is under way, so its question stays open until that ends.
    dismiss: () => busy || setQuestion(null),
  }
}
