import {
  Bold,
  Code,
  Heading,
  Italic,
  Link,
  List,
  ListOrdered,
  type LucideIcon,
  TextQuote,
} from 'lucide-react'
import { Fragment, memo } from 'react'
import { displayCombo, effectiveCombo, type ShortcutId } from '../../shared/settings/shortcuts.ts'
import { Toolbar, ToolbarButton, ToolbarSeparator } from '../foundation/controls/Toolbar.tsx'
import { isMac } from '../foundation/platform.ts'
import { useSettings } from '../foundation/state/useSettings.tsx'
import type { FormatAction } from './markdownFormats.ts'

interface FormatButton {
  action: FormatAction
  label: string
  icon: LucideIcon
  shortcut?: ShortcutId
}

const FORMAT_GROUPS: FormatButton[][] = [
  [
    { action: 'bold', label: 'Bold', icon: Bold, shortcut: 'formatBold' },
    { action: 'italic', label: 'Italic', icon: Italic, shortcut: 'formatItalic' },
  ],
  [
    { action: 'heading', label: 'Heading', icon: Heading },
    { action: 'bulletList', label: 'Bulleted list', icon: List },
    { action: 'numberedList', label: 'Numbered list', icon: ListOrdered },
    { action: 'quote', label: 'Quote', icon: TextQuote },
  ],
  [
    { action: 'code', label: 'Code', icon: Code },
    { action: 'link', label: 'Link', icon: Link, shortcut: 'formatLink' },
  ],
]

interface FormatToolbarProps {
  /** Always the same function. */
  onFormat: (action: FormatAction) => void
}

/** Not drawn anew while the text is typed. */
export const FormatToolbar = memo(({ onFormat }: FormatToolbarProps) => {
  const { customShortcuts } = useSettings().settings
  return (
    <Toolbar aria-label="Formatting">
      {FORMAT_GROUPS.map((group, index) => (
        <Fragment key={group[0].action}>
          {index > 0 && <ToolbarSeparator />}
          {group.map(({ action, label, icon: Icon, shortcut }) => {
            const combo = shortcut && displayCombo(effectiveCombo(shortcut, customShortcuts), isMac)
            return (
              <ToolbarButton
                key={action}
                label={label}
                hint={combo ? `${label} (${combo})` : label}
                onClick={() => onFormat(action)}
              >
                <Icon />
              </ToolbarButton>
            )
          })}
        </Fragment>
      ))}
    </Toolbar>
  )
})
