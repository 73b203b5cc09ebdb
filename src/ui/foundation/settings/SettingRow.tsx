import type { ReactNode } from 'react'
import { cn } from '../controls/cn.ts'
import { InfoTip } from '../controls/InfoTip.tsx'
import type { SettingId } from './panes.ts'
import { useFocusNote } from './settingsFocus.ts'
import { getSetting } from './settingsIndex.ts'

interface SettingRowProps {
  id: SettingId
  /** The id of the control that the label names. */
  htmlFor?: string | undefined
  /** At the right of the texts, or below them where there is no room. */
  control?: ReactNode
  /** Below the texts. */
  children?: ReactNode
  className?: string | undefined
}

/** A setting with its texts; each stands on screen once at most, since it is found by its id. */
export function SettingRow({ id, htmlFor, control, children, className }: SettingRowProps) {
  const { label, description, help } = getSetting(id)
  const note = useFocusNote(id)
  return (
    <div
      data-setting={id}
      className={cn(
        // What the person was led to has a ring along its edge for a moment.
        'px-4 py-3 -outline-offset-2 outline-accent data-found:outline-2',
        className,
      )}
    >
      <div className="flex flex-wrap items-start gap-x-6 gap-y-2">
        <div className="min-w-0 flex-1 basis-60">
          <div className="flex items-center gap-1">
            {htmlFor ? (
              <label htmlFor={htmlFor} className="font-medium">
                {label}
              </label>
            ) : (
              <span className="font-medium">{label}</span>
            )}
            {help && <InfoTip topic={label}>{help}</InfoTip>}
          </div>
          <p id={descriptionId(id)} className="max-w-120 text-pretty text-text-3">
            {description}
          </p>
          {note && (
            <p role="status" className="mt-1 text-ember">
              {note}
            </p>
          )}
        </div>
        {control && <div className="flex min-h-5 shrink-0 items-center">{control}</div>}
      </div>
      {children}
    </div>
  )
}

/** For the `aria-describedby` of a row's control. */
export function descriptionId(id: SettingId): string {
  return `setting-${id}-description`
}
