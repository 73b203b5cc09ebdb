import { ChevronDown, ChevronRight } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../../../foundation/controls/Button.tsx'
import { isMac, isWindows } from '../../../foundation/platform.ts'
import { SettingRow } from '../../../foundation/settings/SettingRow.tsx'

const STATEMENTS = [
  {
    label: 'Content encryption',
    detail: `Your prompts, blocks, variables, notes, and attachments are encrypted at rest with AES-256-GCM. ${keyProtection()} Names of items and files, descriptions, tags and the words you add to the dictionary aren’t encrypted.`,
  },
  {
    label: 'Network',
    detail:
      'Brindlewick keeps your library on this computer. Text leaves it only when you send it: to the AI provider you choose when you use AI assist, Evaluate or Chat (the local model keeps it on this computer); to an AI agent you connect, which can read what you allow in Settings → AI & connected apps; or as encrypted files to a folder you choose for sync or backups.',
  },
  {
    label: 'Connected apps',
    detail:
      'AI agents and the Chrome extension must each present their own token before they can read or change anything.',
  },
]

/** What keeps the library safe, for those who want to know. */
export function ProtectionRow() {
  const [open, setOpen] = useState(false)
  const Chevron = open ? ChevronDown : ChevronRight
  return (
    <SettingRow
      id="protection"
      control={
        <Button variant="ghost" size="sm" aria-expanded={open} onClick={() => setOpen(!open)}>
          <Chevron aria-hidden />
          {open ? 'Hide' : 'Show'}
        </Button>
      }
    >
      {open && (
        <ul className="mt-2.5 divide-y rounded-field border">
          {STATEMENTS.map(({ label, detail }) => (
            <li key={label} className="px-3 py-2.5">
              <h4 className="font-medium">{label}</h4>
              <p className="text-pretty text-text-2">{detail}</p>
            </li>
          ))}
        </ul>
      )}
    </SettingRow>
  )
}

function keyProtection(): string {
  if (isMac) {
    return 'The key is protected by the Keychain on your Mac — only your Mac user account can unlock it.'
  }
  if (isWindows) {
    return 'The key is protected by Windows DPAPI — only your Windows user account can unlock it.'
  }
  return 'The key lies in your computer’s keyring or, where there is none, in a file that only your user account can read.'
}
