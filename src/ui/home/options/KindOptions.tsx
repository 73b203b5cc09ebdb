/*
 * Renders a switch for each kind of item a list can have, and writes the choice into the config's
 * kindFilter. A kind with no value in the filter reads as on, so its first press stores false. The
 * other kinds in the filter are copied along on a change.
 */
import type { KindFilter } from '../../../shared/home/widgets.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import { markdownKindShown } from '../../library/entries/promptKinds.ts'
import type { WidgetProps } from '../widgetProps.ts'
import { ConfigSwitch } from './ConfigSwitch.tsx'
import { OptionGroup } from './OptionGroup.tsx'

/**
 * key is the field in the filter and name the ending of the element's id, so they can differ:
 * dynamicPrompt goes with kind-dynamic.
 */
const KINDS = [
  { key: 'block', name: 'kind-block', label: 'Blocks' },
  { key: 'dynamicPrompt', name: 'kind-dynamic', label: 'Dynamic Prompts' },
  { key: 'staticPrompt', name: 'kind-static', label: 'Static Prompts' },
  { key: 'markdown', name: 'kind-markdown', label: 'Documents' },
] as const satisfies readonly { key: keyof KindFilter; name: string; label: string }[]

/** Which kinds of items a list has. */
export function KindOptions(props: WidgetProps) {
  const { prompts } = useAppData()
  // When this is false the Documents switch is hidden, but its stored value stays.
  const hasDocuments = markdownKindShown(useFeature('markdownEditor'), prompts)
  return (
    <OptionGroup title="Kind">
      {KINDS.filter(({ key }) => key !== 'markdown' || hasDocuments).map(({ key, name, label }) => (
        <ConfigSwitch
          key={key}
          name={name}
          label={label}
          isOn={({ kindFilter }) => kindFilter[key] ?? true}
          turn={(config, on) => ({ ...config, kindFilter: { ...config.kindFilter, [key]: on } })}
          {...props}
        />
      ))}
    </OptionGroup>
  )
}
