/*
 * Lists the kinds of tools chat may offer the local model, each with a switch. Which ones are on
 * comes from the stored choices together with the model's level, so a category the user never
 * touched can still be on or off by default. A switch stores an explicit choice for its category,
 * which then goes through the same calculation on the next render.
 */
import type { ChatToolCategoryId } from '../../../../shared/chat/categoryIds.ts'
import {
  CHAT_TOOL_CATEGORIES,
  categorySuitsLevel,
  localToolCategoriesOn,
} from '../../../../shared/chat/offering/categories.ts'
import { useAiAssist } from '../../../assist/useAiAssist.tsx'
import { Switch } from '../../../foundation/controls/Switch.tsx'
import { RowStatus } from '../../../foundation/settings/RowStatus.tsx'
import { SettingRow } from '../../../foundation/settings/SettingRow.tsx'
import { useRowRequest } from '../../../foundation/settings/useRowRequest.ts'
import { useSettings } from '../../../foundation/state/useSettings.tsx'

/** Which kinds of work in the library the local model may do. */
export function LocalModelToolsRow() {
  const { settings, updateSettings } = useSettings()
  const { chatLocalTools, externalAccess } = settings
  const local = useAiAssist()?.status?.local
  const { run, message } = useRowRequest(() => "The change couldn't be saved. Try again.")
  // While the model's status isn't known, the lowest assumption is used, so the list can be shown
  // at once and may change when the status arrives.
  const level = local?.modelToolLevel ?? 'small'
  const on = localToolCategoriesOn(chatLocalTools, level)

  // Runs as a row request, so a change that fails shows its sentence at the foot of the row.
  const turn = (id: ChatToolCategoryId, isOn: boolean) =>
    run(async () => {
      // Spreads the latest stored choices and not the rendered ones; otherwise a second switch
      // turned quickly after the first could undo it.
      await updateSettings((latest) => ({
        chatLocalTools: { ...latest.chatLocalTools, [id]: isOn },
      }))
      // Nothing is reported on success, since the switch itself shows the change.
      return undefined
    })

  // At most one note, and blocked access to the library comes first: while it is off, downloading
  // a model wouldn't make these tools work.
  function note(): string | null {
    if (externalAccess === 'off') {
      return "Chat can't use your library while AI & connected apps is Off. It can still look in the Brindlewick guides."
    }
    // An unknown status gives no note, so the row doesn't claim that a download is needed before
    // it knows.
    const isMissing = local && !local.installed
    return isMissing ? 'These apply once the local model is downloaded.' : null
  }

  return (
    <SettingRow id="chat-local-tools">
      {note() && <p className="mt-2 text-text-2">{note()}</p>}
      <ul aria-label="Local model tools" className="mt-2 divide-y">
        {CHAT_TOOL_CATEGORIES.map(({ id, label, description }) => {
          // Ties the label and the description to their switch, so a screen reader tells both.
          const switchId = `chat-local-tool-${id}`
          return (
            <li key={id} className="flex items-start gap-6 py-2">
              <div className="min-w-0 flex-1">
                <label htmlFor={switchId}>{label}</label>
                <p id={`${switchId}-text`} className="text-caption text-text-3">
                  {description}
                </p>
                {!categorySuitsLevel(id, level) && (
                  <p className="text-caption text-ember">
                    Not recommended for {local?.installed ? 'this' : 'the local'} model
                  </p>
                )}
              </div>
              <Switch
                id={switchId}
                aria-describedby={`${switchId}-text`}
                checked={on.has(id)}
                onCheckedChange={(isOn) => turn(id, isOn)}
              />
            </li>
          )
        })}
      </ul>
      <RowStatus message={message} />
    </SettingRow>
  )
}
