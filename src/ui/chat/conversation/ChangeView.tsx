import { useMemo, useState } from 'react'
import type { ApprovalChange } from '../../../shared/chat/chats.ts'
import { counted } from '../../../shared/text/counted.ts'
import { DiffText } from '../../assist/rewrite/DiffText.tsx'
import { diffLines } from '../../assist/rewrite/lineDiff.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { shortDiff } from './shortDiff.ts'

/** A word or a name, which stands in the line of its label. */
const SHORT_CHARS = 80

/** One thing that a change does, as it is written: drawn text could hide where a link leads. */
export function ChangeView({ change: { label, ...change } }: { change: ApprovalChange }) {
  const { after } = change
  const isKept = change.before === after
  const before = isKept ? null : change.before
  const isShort = [before, after].every(
    (text) => isKept || text === null || (text.length <= SHORT_CHARS && !text.includes('\n')),
  )
  return (
    <div className={isShort ? 'flex flex-wrap gap-x-2' : undefined}>
      <dt className="text-text-3">{label}</dt>
      <dd dir="auto" className="min-w-0 wrap-anywhere whitespace-pre-wrap">
        {isShort ? (
          <>
            {before !== null && <del className="text-text-3">{before}</del>}
            {before !== null && after !== null && ' → '}
            {after ?? <em className="ml-1 first:ml-0">Removed</em>}
          </>
        ) : (
          <LongText before={before} after={after} />
        )}
      </dd>
    </div>
  )
}

function LongText({ before, after }: Omit<ApprovalChange, 'label'>) {
  const [isOpen, setOpen] = useState(false)
  const lines = useMemo(() => diffLines(before ?? '', after ?? ''), [before, after])
  const short = useMemo(() => shortDiff(lines), [lines])
  const [removed, added] = ['removed', 'added'].map(
    (kind) => lines.filter((line) => line.kind === kind).length,
  )
  return (
    <>
      {!short.isWhole && removed > 0 && after !== null && (
        <p className="px-1.5 font-medium">
          {counted(removed, 'line')} removed, {added} added
        </p>
      )}
      <DiffText lines={isOpen ? lines : short.lines} />
      {after === null && <em className="px-1.5">Removed</em>}
      {!short.isWhole && (
        <Button variant="ghost" size="row" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          {isOpen ? 'Show less' : 'Show all of it'}
        </Button>
      )}
    </>
  )
}
