import { useEffect, useRef, useState } from 'react'
import type { HistorySteps } from '../../../bridge/types.ts'
import type { PageQuestion, WebPopup, WebView, WebViewListener } from '../../../bridge/webView.ts'
import { cutText } from '../../../shared/cutText.ts'
import { isWebTabUrl, MAX_BOOKMARK_TITLE_LENGTH } from '../../../shared/web/webTabs.ts'
import type { WebTab } from './tabs.ts'

interface WebPageEvents {
  /** Its address, title or icon is a new one. */
  onLooks: (looks: Partial<Omit<WebTab, 'id'>>) => void
  onOpenTab: (url: string) => void
  onPopup: (popup: WebPopup) => void
  onClosed: () => void
  /** The person is asked whether to leave the page. */
  onLeaveQuestion?: () => void
}

const AT_REST = {
  isLoading: false,
  steps: { canGoBack: false, canGoForward: false } as HistorySteps,
  failure: null as 'load' | 'crash' | null,
  /** What its pages ask, the oldest first. */
  questions: [] as readonly PageQuestion[],
}

/** A web page in a tab or popup, for as long as that is shown. `place` is the element that holds it. */
export function useWebPage(events: WebPageEvents) {
  const { onLooks, onOpenTab, onPopup, onClosed, onLeaveQuestion } = events
  const place = useRef<HTMLDivElement>(null)
  const view = useRef<WebView | null>(null)
  const lastIcon = useRef('')
  /** Whether to leave the page: asked again, it is still one question. */
  const leaving = useRef<PageQuestion>(null)
  const [page, setPage] = useState(AT_REST)
  const change = (patch: Partial<typeof AT_REST>) => setPage((latest) => ({ ...latest, ...patch }))
  useEffect(
    () => () => {
      view.current?.close()
      view.current = null
    },
    [],
  )

  function readSteps() {
    view.current?.historySteps().then(
      (steps) => change({ steps }),
      () => {}, // closed meanwhile
    )
  }
  const listener: WebViewListener = {
    onAddress(url) {
      if (isWebTabUrl(url)) onLooks({ url })
      change({ questions: [] })
      leaving.current = null
      readSteps()
    },
    onLoading(isLoading) {
      change({ isLoading })
      if (!isLoading) readSteps()
    },
    onLooks({ title, icon }) {
      onLooks({ title: cutText(title, MAX_BOOKMARK_TITLE_LENGTH) })
      if (icon === lastIcon.current) return
      lastIcon.current = icon
      view.current?.favicon(icon).then(
        (favicon) => icon === lastIcon.current && onLooks({ favicon }),
        () => {}, // it keeps the usual one
      )
    },
    onFailure(failure) {
      change(failure === 'crash' ? { failure, isLoading: false } : { failure })
    },
    onQuestion(question) {
      const asked = question.kind === 'leave' ? leaving.current : null
      if (question.kind === 'leave') {
        leaving.current = question
        onLeaveQuestion?.()
      }
      asked?.answer(null)
      setPage((latest) => {
        const others = latest.questions.filter((it) => it !== asked)
        // Before all that the page may ask without end.
        const questions = question.kind === 'leave' ? [question, ...others] : [...others, question]
        return { ...latest, questions }
      })
    },
    onQuestionOver(question) {
      if (question === leaving.current) leaving.current = null
      setPage((latest) => ({
        ...latest,
        questions: latest.questions.filter((it) => it !== question),
      }))
    },
    onOpenTab,
    onPopup,
    onClosed,
  }

  return {
    ...page,
    place,
    view,
    start(make: (place: HTMLElement, listener: WebViewListener) => WebView) {
      view.current ??= make(place.current!, listener)
      return view.current
    },
    reload() {
      change({ failure: null })
      view.current?.reload()
    },
    forgetFailure: () => change({ failure: null }),
    answer(text: string | null) {
      const [question] = page.questions
      if (question === leaving.current) leaving.current = null
      question?.answer(text)
      setPage((latest) => ({ ...latest, questions: latest.questions.slice(1) }))
      view.current?.focus()
    },
  }
}
