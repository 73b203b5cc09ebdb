import { Download } from 'lucide-react'
import { Button } from '../../foundation/controls/Button.tsx'
import { CopyLabel } from '../../foundation/controls/CopyLabel.tsx'
import { cn } from '../../foundation/controls/cn.ts'
import type { SkillActions } from './useSkillActions.tsx'

interface SkillActionButtonsProps extends Pick<SkillActions, 'copied' | 'busy'> {
  /** The Skill is stored as it is on screen. */
  saved: boolean
  onDownload: () => void
  onCopy: () => void
  /** The buttons share the whole row. */
  fill?: boolean
}

export function SkillActionButtons({
  saved,
  busy,
  copied,
  onDownload,
  onCopy,
  fill = false,
}: SkillActionButtonsProps) {
  const look = {
    variant: 'outline',
    size: 'sm',
    disabled: !saved,
    // Disabled, it would lose the focus to which a dialog gives it back.
    'aria-disabled': busy || undefined,
    className: cn(fill && 'flex-1 px-1.5 has-[>svg:first-child]:pl-1.5'),
  } as const
  return (
    <>
      <Button {...look} onClick={onDownload}>
        <Download aria-hidden />
        Download Skill
      </Button>
      <Button {...look} onClick={onCopy}>
        <CopyLabel copied={copied}>Copy SKILL.md</CopyLabel>
      </Button>
      {!saved && <span className="text-caption text-text-3">Save your changes first.</span>}
    </>
  )
}
