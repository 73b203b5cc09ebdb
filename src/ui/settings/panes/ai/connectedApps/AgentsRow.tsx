import { BookOpen } from 'lucide-react'
import { type ReactElement, type ReactNode, useState } from 'react'
import { guideUrl } from '../../../../../shared/help/addresses.ts'
import type { AddedMcpClient, McpClientId } from '../../../../../shared/schemas/connectedApps.ts'
import { apiClient } from '../../../../foundation/api/apiClient.ts'
import { problemSentence } from '../../../../foundation/api/problemSentence.ts'
import { Button } from '../../../../foundation/controls/Button.tsx'
import { CopyLabel } from '../../../../foundation/controls/CopyLabel.tsx'
import { cn } from '../../../../foundation/controls/cn.ts'
import { OutsideLink } from '../../../../foundation/controls/OutsideLink.tsx'
import { Hint } from '../../../../foundation/controls/Tooltip.tsx'
import { SettingRow } from '../../../../foundation/settings/SettingRow.tsx'
import { useSettings } from '../../../../foundation/state/useSettings.tsx'
import { useWindowFocus } from '../../../../foundation/state/windowEvents.ts'
import { useAnswer } from '../../../../foundation/useAnswer.ts'
import { useCopied } from '../../../../foundation/useCopied.ts'
import { useRequest } from '../../../../foundation/useRequest.ts'

const AGENTS: readonly { id: McpClientId; label: string; hint: string }[] = [
  {
    id: 'claude-desktop',
    label: 'Claude Desktop',
    hint: 'Installs Brindlewick as a Claude Desktop extension',
  },
  { id: 'cursor', label: 'Cursor', hint: 'Opens Cursor to add Brindlewick' },
]

const OFF = 'Connected apps are Off. Choose Full access or Read-only above first.'

/** What came of the last try to add an agent; a text says why it failed. */
type Outcome = AddedMcpClient | string

/** Gives AI agents on this computer the library. */
export function AgentsRow() {
  const isOff = useSettings().settings.externalAccess === 'off'
  const { answer: overview, reload } = useAnswer(apiClient.mcpClients.get, [])
  // Somebody may have installed one meanwhile.
  useWindowFocus(reload)
  const { run, running } = useRequest()
  /** The one that was chosen last. */
  const [chosen, setChosen] = useState<McpClientId | null>(null)
  const [outcomes, setOutcomes] = useState<Partial<Record<McpClientId, Outcome>>>({})
  const { copied, copyText } = useCopied()

  function add(id: McpClientId, label: string) {
    const keep = (outcome?: Outcome) => setOutcomes((held) => ({ ...held, [id]: outcome }))
    const keepProblem = (error: unknown) =>
      keep(problemSentence(error, `Could not add Brindlewick to ${label}.`))
    setChosen(id)
    keep()
    return run(() => apiClient.mcpClients.add(id).then(keep, keepProblem))
  }

  return (
    <SettingRow id="connect-agent" control={<OutsideGuide>Setup guide</OutsideGuide>}>
      <p className="mt-2 text-text-2">Keep Brindlewick open while you use it.</p>
      <ul className="mt-3 -mb-2 divide-y border-t">
        {AGENTS.map(({ id, label, hint }) => {
          const status = overview?.clients[id].status
          const isInstalled = status === 'installed'
          const outcome = isInstalled ? outcomes[id] : undefined
          const problem = typeof outcome === 'string' ? outcome : ''
          const added = typeof outcome === 'object' ? outcome : null
          return (
            <AgentEntry
              key={id}
              label={label}
              hint={problem || (status ? agentHint(label, hint, status, added) : '')}
              isProblem={problem !== ''}
              action={
                isInstalled && (
                  <OffGuard isOff={isOff}>
                    <Button
                      variant="outline"
                      size="sm"
                      aria-label={`Add to ${label}`}
                      disabled={isOff || running}
                      onClick={() => add(id, label)}
                    >
                      {running && id === chosen ? 'Adding…' : 'Add'}
                    </Button>
                  </OffGuard>
                )
              }
            >
              {added && id === 'claude-desktop' && <NextSteps added={added} />}
            </AgentEntry>
          )
        })}
        <AgentEntry
          label="Claude Code"
          hint="Paste the command into a terminal once"
          action={
            <OffGuard isOff={isOff}>
              <Button
                variant="outline"
                size="sm"
                aria-label="Copy Claude Code command"
                disabled={isOff || !overview}
                onClick={() => overview && copyText(overview.claudeCodeCommand)}
              >
                <CopyLabel copied={copied}>Copy command</CopyLabel>
              </Button>
            </OffGuard>
          }
        />
      </ul>
    </SettingRow>
  )
}

function agentHint(
  label: string,
  hint: string,
  status: 'installed' | 'not-installed' | 'needs-first-launch',
  added: AddedMcpClient | null,
): string {
  if (status === 'not-installed') return 'Not installed on this computer'
  if (status === 'needs-first-launch') return `Open ${label} once, then come back`
  if (!added) return hint
  return added.method === 'shown'
    ? 'Brindlewick.mcpb is in your Downloads folder'
    : `Finish in ${label}: click Install`
}

function NextSteps({ added }: { added: AddedMcpClient }) {
  return (
    <div className="mt-1 flex max-w-124 flex-col gap-1 text-text-2">
      {added.method === 'shown' && (
        <p>
          In Claude Desktop, open Settings &gt; Extensions and drag Brindlewick.mcpb onto that page.
          Then click Install.
        </p>
      )}
      <p>
        Claude shows a security notice for any extension installed from a file. That's expected.{' '}
        <OutsideGuide>Step-by-step guide</OutsideGuide>
      </p>
    </div>
  )
}

interface AgentEntryProps {
  label: string
  hint: string
  isProblem?: boolean
  action: ReactNode
  children?: ReactNode
}

function AgentEntry({ label, hint, isProblem = false, action, children }: AgentEntryProps) {
  return (
    <li className="py-2.5">
      <div className="flex items-start gap-4">
        <div className="min-w-0 flex-1">
          <p className="font-medium">{label}</p>
          <p
            role="status"
            className={cn('text-caption', isProblem ? 'text-danger' : 'text-text-3')}
          >
            {hint}
          </p>
        </div>
        {action}
      </div>
      {children}
    </li>
  )
}

/** Says why a button can't be used; the button itself has no tooltip while it is disabled. */
function OffGuard({ isOff, children }: { isOff: boolean; children: ReactElement }) {
  if (!isOff) return children
  return (
    <Hint text={OFF}>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the reason is read out with the keyboard too */}
      <span tabIndex={0} className="rounded-row">
        {children}
      </span>
    </Hint>
  )
}

/** The guide in the person's browser: they work in another app meanwhile. */
function OutsideGuide({ children }: { children: string }) {
  return (
    <OutsideLink
      href={guideUrl('connect-ai-agent')}
      data-help-external
      className="inline-flex items-center gap-1 text-small font-medium"
    >
      {children}
      <BookOpen aria-hidden className="size-3.5" />
    </OutsideLink>
  )
}
