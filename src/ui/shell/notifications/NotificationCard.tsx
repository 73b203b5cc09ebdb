import { useState } from 'react'
import { GUIDE_SLUGS } from '../../../shared/help/sections.ts'
import type { NotificationItem } from '../../../shared/schemas/notifications.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { Card } from '../../foundation/controls/Card.tsx'
import { cn } from '../../foundation/controls/cn.ts'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { useQuestion } from '../../foundation/controls/useQuestion.tsx'
import { whenLabel } from '../../foundation/dates.ts'
import { GuideLink } from '../../foundation/guides/GuideLink.tsx'
import { useCopied } from '../../foundation/useCopied.ts'
import { useRequest } from '../../foundation/useRequest.ts'
import { useNotificationActions } from './useNotificationActions.ts'

interface NotificationCardProps {
  item: NotificationItem
  /** An action leads on to another place. */
  onClose: () => void
}

export function NotificationCard({ item, onClose }: NotificationCardProps) {
  const { ask, questionDialog } = useQuestion()
  const actionOf = useNotificationActions(ask)
  const { run, running, problem } = useRequest()
  const { copied, showCopied } = useCopied()
  /** The action that was chosen last. */
  const [chosen, setChosen] = useState('')
  const guide = GUIDE_SLUGS.find((slug) => slug === item.guide)
  const actions = item.actions.flatMap((action) => {
    const carryOut = actionOf(item, action)
    return carryOut ? [{ ...action, carryOut }] : []
  })

  return (
    <Card
      className={cn('p-3', item.kind === 'info' ? 'border-transparent bg-hover' : 'border-line-2')}
    >
      <div className="flex items-baseline gap-3">
        <h4 className="min-w-0 flex-1 font-strong wrap-anywhere">{item.title}</h4>
        <time dateTime={item.createdAt} className="shrink-0 text-caption text-text-3">
          {whenLabel(item.createdAt)}
        </time>
      </div>
      {item.libraryName && (
        <p className="text-caption wrap-anywhere text-text-3">{item.libraryName}</p>
      )}
      <p className="mt-1 text-small text-pretty wrap-anywhere whitespace-pre-line text-text-2">
        {item.message}
      </p>
      <FieldError className="mt-2">{problem}</FieldError>
      {(actions.length > 0 || guide) && (
        <div className="mt-2.5 flex flex-wrap items-center gap-2 empty:hidden">
          {actions.map(({ intent, label, primary, carryOut }) => (
            <Button
              key={intent}
              size="row"
              variant={primary ? 'default' : 'outline'}
              // The chosen one keeps the focus: the person may want to try it again.
              busy={running && intent === chosen}
              disabled={running && intent !== chosen}
              onClick={() => {
                setChosen(intent)
                void run(async () => {
                  const came = await carryOut()
                  if (came === 'close') onClose()
                  if (came === 'copied') showCopied()
                })
              }}
            >
              {copied && intent === chosen ? 'Copied' : label}
            </Button>
          ))}
          {guide && (
            <GuideLink
              slug={guide}
              anchor={item.guideAnchor}
              className="ml-auto"
              onOpened={onClose}
            >
              {item.guideLabel}
            </GuideLink>
          )}
        </div>
      )}
      {questionDialog}
    </Card>
  )
}
