import { cn } from '../../foundation/controls/cn.ts'
import type { DiffLine } from './lineDiff.ts'

const MARKS = {
  same: { sign: ' ', look: 'text-text-3' },
  added: { sign: '+', look: 'bg-tint text-text' },
  removed: { sign: '−', look: 'text-text-3 line-through' },
}

interface DiffTextProps {
  lines: readonly DiffLine[]
  /** What a screen reader says before a changed line. */
  words?: { added: string; removed: string }
}

export function DiffText({
  lines,
  words = { added: 'Added: ', removed: 'Removed: ' },
}: DiffTextProps) {
  return (
    <div className="font-mono text-small whitespace-pre-wrap">
      {lines.map(({ kind, text }, index) => {
        const { sign, look } = MARKS[kind]
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: the lines never change their places
          <div key={index} className={cn('flex gap-2 px-1.5', look)}>
            <span aria-hidden className="no-underline select-none">
              {sign}
            </span>
            {kind !== 'same' && <span className="sr-only select-none">{words[kind]}</span>}
            <span dir="auto" className="min-w-0 wrap-anywhere">
              {text || ' '}
            </span>
          </div>
        )
      })}
    </div>
  )
}
