/*
 * Switches the history of web tabs on or off and sets how many days it is kept. Both controls
 * write the same setting, in which one special value means off, so there is no separate flag that
 * could contradict the number.
 */
import {
  WEB_HISTORY_DEFAULT_DAYS,
  WEB_HISTORY_MAX_DAYS,
  WEB_HISTORY_MIN_DAYS,
  WEB_HISTORY_OFF,
  webHistoryRetentionLine,
} from '../../../../shared/web/webTabs.ts'
import { LimitInput } from '../../../foundation/controls/LimitInput.tsx'
import { SwitchRow } from '../../../foundation/settings/SwitchRow.tsx'
import { useSettingChange } from '../../../foundation/settings/useSettingChange.ts'
import { useSettings } from '../../../foundation/state/useSettings.tsx'

/** Whether pages opened in web tabs are kept, and for how long; fewer days delete at once. */
export function WebHistoryRow() {
  const { webHistoryDays } = useSettings().settings
  const change = useSettingChange()
  // Shared by the switch and the day field. Turning history off overwrites the number, so turning
  // it on again starts from the default and not from the earlier choice. The field commits only
  // when editing is done, because passing through 3 on the way to 30 would already delete older
  // pages.
  const keep = (days: number) => change({ webHistoryDays: days })
  const isOn = webHistoryDays !== WEB_HISTORY_OFF
  return (
    <SwitchRow
      id="web-history"
      checked={isOn}
      onChange={(on) => keep(on ? WEB_HISTORY_DEFAULT_DAYS : WEB_HISTORY_OFF)}
    >
      {isOn && (
        <div className="mt-2 flex items-center gap-2">
          <label htmlFor="web-history-days">Keep pages for</label>
          <LimitInput
            id="web-history-days"
            value={webHistoryDays}
            min={WEB_HISTORY_MIN_DAYS}
            max={WEB_HISTORY_MAX_DAYS}
            commitOnDone
            onCommit={keep}
          />
          days
        </div>
      )}
      <p className="mt-2 text-text-3">{webHistoryRetentionLine(webHistoryDays)}</p>
    </SwitchRow>
  )
}
