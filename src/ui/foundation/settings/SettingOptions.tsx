import type { ReactNode } from 'react'

/** Rows that belong under the row above them. */
export function SettingOptions({ children }: { children: ReactNode }) {
  return (
    <div className="mt-2.5 -mr-3 ml-0.5 border-l pl-1 *:rounded-row *:px-3 *:py-2">{children}</div>
  )
}
