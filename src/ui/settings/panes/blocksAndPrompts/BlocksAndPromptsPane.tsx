/*
 * Lays out the settings for blocks and prompts and connects them to two stores. Numbers and
 * switches are settings, changed through useSettingChange or by the switch rows themselves, while
 * the lists of block types and prompt categories live in the app's config. ConfigList joins such a
 * list to the general TypeListEditor, which knows nothing about where names are stored.
 */
import type { AppConfig } from '../../../../shared/settings/defaults.ts'
import { BLANK_LINES_MAX, BLANK_LINES_MIN } from '../../../../shared/text/blocks.ts'
import {
  DEFAULT_BLOCK_TYPES,
  DEFAULT_PROMPT_CATEGORIES,
  newCategoryProblem,
} from '../../../../shared/text/categories.ts'
import { LimitInput } from '../../../foundation/controls/LimitInput.tsx'
import { SettingRow } from '../../../foundation/settings/SettingRow.tsx'
import { SettingsCard } from '../../../foundation/settings/SettingsCard.tsx'
import { SettingSwitch } from '../../../foundation/settings/SwitchRow.tsx'
import { useSettingChange } from '../../../foundation/settings/useSettingChange.ts'
import { useAppData } from '../../../foundation/state/useAppData.tsx'
import { useSettings } from '../../../foundation/state/useSettings.tsx'
import { HeaderMarkerEditor } from './HeaderMarkerEditor.tsx'
import { TypeListEditor } from './TypeListEditor.tsx'

/**
 * Upper limit for the field of recent days; the lower one is 1, so the setting can't be turned off
 * here by entering 0.
 */
const MAX_RECENT_DAYS = 3650

export function BlocksAndPromptsPane() {
  // Read from the shared settings and not copied into state here, so the fields follow a change
  // made elsewhere.
  const { recentDays, blankLinesBetweenBlocks } = useSettings().settings
  const change = useSettingChange()
  return (
    <>
      <SettingsCard>
        <SettingRow
          id="recent-days"
          htmlFor="recent-days"
          control={
            <LimitInput
              id="recent-days"
              value={recentDays}
              min={1}
              max={MAX_RECENT_DAYS}
              onCommit={(recentDays) => change({ recentDays })}
            />
          }
        />
      </SettingsCard>
      <SettingsCard label="When you add a block to a prompt">
        <SettingSwitch id="include-name" setting="defaultIncludeName" />
        <SettingSwitch id="include-type" setting="defaultIncludeType" />
      </SettingsCard>
      <SettingsCard label="When you add a prompt to a prompt set">
        <SettingSwitch id="include-step" setting="defaultIncludeStep" />
        <SettingSwitch id="include-step-name" setting="defaultIncludeStepName" />
      </SettingsCard>
      <SettingsCard label="Block headers">
        <SettingRow id="header-marker" htmlFor="header-marker">
          <HeaderMarkerEditor inputId="header-marker" />
        </SettingRow>
      </SettingsCard>
      <SettingsCard label="Between blocks">
        <SettingRow
          id="blank-lines"
          htmlFor="blank-lines"
          control={
            <LimitInput
              id="blank-lines"
              value={blankLinesBetweenBlocks}
              min={BLANK_LINES_MIN}
              max={BLANK_LINES_MAX}
              onCommit={(blankLinesBetweenBlocks) => change({ blankLinesBetweenBlocks })}
            />
          }
        />
      </SettingsCard>
      <SettingsCard label="Types and categories">
        <SettingRow id="block-types">
          <ConfigList list="blockTypes" defaults={DEFAULT_BLOCK_TYPES} addLabel="Add block type" />
        </SettingRow>
        <SettingRow id="prompt-categories">
          <ConfigList
            list="promptTypes"
            defaults={DEFAULT_PROMPT_CATEGORIES}
            addLabel="Add prompt category"
            problemOf={newCategoryProblem}
          />
        </SettingRow>
      </SettingsCard>
    </>
  )
}

/**
 * What differs between the lists shown here. Apart from the list's key, everything is handed on to
 * TypeListEditor.
 */
interface ConfigListProps {
  /**
   * Picks the list that is read and is also the key under which the change is written, so the two
   * can't drift apart.
   */
  list: keyof AppConfig
  /**
   * Shown as built in and without a remove button, whether or not the stored list holds them.
   */
  defaults: readonly string[]
  addLabel: string
  /**
   * Left out for block types, where TypeListEditor's own default then lets every name pass.
   */
  problemOf?: (name: string) => string | null
}

/**
 * Each change is a function from the old names to the new ones, applied to the latest config and
 * not to the list on screen. Two names added quickly after each other are therefore both kept,
 * where writing back the rendered list could lose the first.
 */
function ConfigList({ list, ...props }: ConfigListProps) {
  const { config, updateConfig } = useAppData()
  // A change that fails isn't told: the list goes on showing what is stored.
  const change = (changed: (names: string[]) => string[]) =>
    updateConfig((latest) => ({ [list]: changed(latest[list]) })).catch(() => {})
  // Adding puts the name at the end, since the editor sorts for display. Removing drops exact
  // matches only, so "Role" leaves "role" in place. The editor checks for duplicates before it
  // calls onAdd.
  return (
    <TypeListEditor
      values={config[list]}
      onAdd={(name) => change((names) => [...names, name])}
      onRemove={(name) => change((names) => names.filter((it) => it !== name))}
      {...props}
    />
  )
}
