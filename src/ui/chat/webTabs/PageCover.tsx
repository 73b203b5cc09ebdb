import { RotateCw } from 'lucide-react'
import { type FormEvent, useState } from 'react'
import type { PageQuestion } from '../../../bridge/webView.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { EmptyState } from '../../foundation/controls/EmptyState.tsx'
import { Input } from '../../foundation/controls/Input.tsx'
import { isTabInUse } from './isTabInUse.ts'

interface PageCoverProps {
  failure: 'load' | 'crash' | null
  questions: readonly PageQuestion[]
  onReload: () => void
  onAnswer: (text: string | null) => void
}

/** Lies over a web page that can't go on by itself. */
export function PageCover({ failure, questions, onReload, onAnswer }: PageCoverProps) {
  if (failure) {
    const isCrash = failure === 'crash'
    return (
      <div role="alert" className="absolute inset-0 bg-surface">
        <EmptyState
          title={isCrash ? 'This page stopped working.' : "This page couldn't open."}
          action={
            <Button variant="outline" size="sm" onClick={onReload}>
              <RotateCw aria-hidden />
              Reload
            </Button>
          }
        >
          {isCrash
            ? 'Reload it to carry on.'
            : 'Check your internet connection and the address, then reload.'}
        </EmptyState>
      </div>
    )
  }
  const [question] = questions
  if (!question) return null
  return (
    <div className="absolute inset-0 flex items-start justify-center overflow-y-auto bg-scrim p-4">
      <QuestionCard key={questions.length} question={question} onAnswer={onAnswer} />
    </div>
  )
}

interface QuestionCardProps {
  question: PageQuestion
  onAnswer: (text: string | null) => void
}

/** What a page's own script says or asks; the site is named, since the text is a stranger's. */
function QuestionCard({ question: { kind, site, text }, onAnswer }: QuestionCardProps) {
  const [answer, setAnswer] = useState('')
  const isLeaving = kind === 'leave'
  /** Whoever is at work elsewhere goes on there: the next keys are not for this site. */
  function takeFocus(form: HTMLFormElement | null) {
    if (isTabInUse(form)) form?.querySelector<HTMLElement>('input, [type=submit]')?.focus()
  }
  function send(event: FormEvent) {
    event.preventDefault()
    onAnswer(isLeaving ? null : answer)
  }
  const title = isLeaving ? 'Leave this page?' : `${site} says`
  return (
    <form
      ref={takeFocus}
      role="alertdialog"
      aria-label={title}
      onSubmit={send}
      onKeyDown={(event) => {
        if (event.key !== 'Escape') return
        event.stopPropagation()
        onAnswer(null)
      }}
      className="flex w-full max-w-110 flex-col gap-3 rounded-dialog border bg-raised p-4 shadow-menu"
    >
      <p className="font-semibold">{title}</p>
      <p className="max-h-60 overflow-y-auto wrap-anywhere whitespace-pre-wrap text-text-2">
        {isLeaving ? `What you typed on ${site} may be lost.` : text}
      </p>
      {kind === 'prompt' && (
        <Input
          aria-label="Your answer"
          value={answer}
          onChange={(event) => setAnswer(event.target.value)}
        />
      )}
      <div className="flex justify-end gap-2.5">
        {isLeaving ? (
          <>
            {/* The harmless answer has the focus. */}
            <Button type="submit" variant="outline" size="sm">
              Stay
            </Button>
            <Button variant="destructive" size="sm" onClick={() => onAnswer('')}>
              Leave
            </Button>
          </>
        ) : (
          <>
            {kind !== 'alert' && (
              <Button variant="outline" size="sm" onClick={() => onAnswer(null)}>
                Cancel
              </Button>
            )}
            <Button type="submit" size="sm">
              OK
            </Button>
          </>
        )}
      </div>
    </form>
  )
}
