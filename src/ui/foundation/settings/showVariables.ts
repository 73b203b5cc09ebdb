import { useSettings } from '../state/useSettings.tsx'
import { readStoredText, writeStored } from '../storedChoices.ts'
import { useSettingChange } from './useSettingChange.ts'

const KEPT_OFF_KEY = 'variables-kept-off'

export const SHOWN_VARIABLES = 'You find their variables under “Variables” in the sidebar.'

/** Whoever switches the feature off by itself doesn't get it back unasked; who starts simple does. */
export function noteVariablesSwitch(isOn: boolean) {
  writeStored(KEPT_OFF_KEY, isOn ? null : 'yes')
}

/**
 * For prompts that arrive with variables: without the screen where they are changed, they would go
 * on saying what somebody else has written.
 */
export function useShowVariables() {
  const { features } = useSettings().settings
  const change = useSettingChange()
  const isDue = !features.variables && readStoredText(KEPT_OFF_KEY) === null
  return {
    isDue,
    /** `count`: how many have come. Gives what to tell of it. */
    async show(count: number): Promise<string> {
      if (!isDue || count === 0) return ''
      await change(({ features }) => ({ features: { ...features, variables: true } }))
      return SHOWN_VARIABLES
    },
  }
}
