/** What the diagnostics report says, section by section. */

import type { Library } from '../../shared/items.ts'
import { FEATURE_IDS, isFeatureOn } from '../../shared/settings/features.ts'
import { aiRows } from './aiRows.ts'
import { countsLine } from './libraryCounts.ts'
import type { DiagnosticsSources } from './sources.ts'
import { apiStateText } from './startupRecord.ts'

/**
 * Turns what the sources read into rows of label and value, with one function for each section and
 * REPORT_SECTIONS setting their order. The functions get the sources, the redaction and whether
 * the library is open; they let most failures through to the caller, which replaces the whole
 * section. Just the sync rows catch errors themselves, to lose one library or one number instead
 * of everything. Text that may carry names, such as error messages, has to pass through redact
 * here, since the caller redacts nothing but the reasons for failures.
 */
export type ReportRow = [label: string, value: string]

interface ReportContext {
  sources: DiagnosticsSources
  redact(text: string): string
  libraryOpen: boolean
}

interface ReportSection {
  title: string
  /**
   * Left out, the rows are asked for even while the library is closed, so they must cope with that
   * themselves.
   */
  needsLibrary?: true
  /**
   * May return a promise or plain rows; the caller awaits either.
   */
  rows(context: ReportContext): ReportRow[] | Promise<ReportRow[]>
}

/**
 * The report shows the sections in this order. Those marked needsLibrary are replaced by a "Not
 * available" row while no library is open.
 */
export const REPORT_SECTIONS: readonly ReportSection[] = [
  { title: 'Brindlewick', rows: appRows },
  { title: 'Computer', rows: computerRows },
  { title: 'Startup', rows: startupRows },
  { title: 'Data folder', rows: dataFolderRows },
  { title: 'Libraries', needsLibrary: true, rows: libraryRows },
  { title: 'Sync', needsLibrary: true, rows: syncRows },
  { title: 'Connected apps', rows: connectedAppRows },
  { title: 'AI', needsLibrary: true, rows: ({ sources, redact }) => aiRows(sources.ai(), redact) },
  { title: 'Security and backups', needsLibrary: true, rows: securityRows },
  { title: 'Features and settings', needsLibrary: true, rows: settingsRows },
  { title: 'Activity log (the log files in this zip)', rows: logRows },
]

function appRows({ sources }: ReportContext): ReportRow[] {
  const { version, packaged, updates, uptimeSeconds, language, components } = sources.app()
  const { channel, status, lastCheck } = updates
  return [
    ['Version', version],
    ['Installed or run from source', packaged ? 'installed' : 'run from source'],
    ['Update channel', channel],
    ['Updates', status],
    [
      'Last update check',
      lastCheck ? `${lastCheck.at} (${lastCheck.result})` : 'none since it started',
    ],
    ['Running for', formatDuration(uptimeSeconds)],
    ['Language', language],
    ...components.map(([name, version]): ReportRow => [name, version ?? 'unknown']),
  ]
}

function computerRows({ sources, redact }: ReportContext): ReportRow[] {
  const system = sources.system()
  const { totalMemory, freeMemory } = system
  return [
    ['System', `${redact(system.name)} (${system.platform} ${system.release})`],
    ['Architecture', system.architecture],
    ['Processors', String(system.processors)],
    ['Memory', `${formatSize(totalMemory)} total, ${formatSize(freeMemory)} free`],
  ]
}

function startupRows({ sources, redact }: ReportContext): ReportRow[] {
  const { port, state, problem } = sources.startup()
  // The port belongs in the text for each state, so apiStateText gets both.
  return [
    ['Local API', apiStateText(port, state)],
    ['Startup problem', problem === null ? 'none' : redact(problem)],
  ]
}

function dataFolderRows({ sources, libraryOpen }: ReportContext): ReportRow[] {
  const folder = sources.dataFolder()
  // The version is null while the database is closed. This section is shown then too, as the sizes
  // can still be told.
  const version = folder.schemaVersion ?? 'unknown'
  return [
    ['Library open', yesOrNo(libraryOpen)],
    ['Library database version', `${version} (this version uses ${folder.newestSchemaVersion})`],
    ['Database size', formatSize(folder.databaseSize)],
    ['Free disk space', formatSize(folder.freeSpace)],
  ]
}

function libraryRows({ sources }: ReportContext): ReportRow[] {
  const libraries = numberedLibraries(sources)
  const counts = sources.counts()
  // The remainder is reported as team libraries: 4 libraries with 1 personal give "4 (1 personal,
  // 3 team)".
  const personal = libraries.filter(({ library }) => library.kind === 'personal').length
  const kinds = `${personal} personal, ${libraries.length - personal} team`
  return [
    ['Libraries', `${libraries.length} (${kinds})`],
    ...libraries.flatMap(({ label, library }): ReportRow[] => {
      // The counts have no entry for a library without rows, so a missing one means that it is
      // empty.
      const held = counts.get(library.id)
      return [
        [label, libraryLine(library)],
        [`${label} holds`, held ? countsLine(held) : 'nothing'],
      ]
    }),
  ]
}

function libraryLine({ kind, role, location, connected, settings }: Library): string {
  const place = location === null ? 'on this computer only' : 'syncs through a folder'
  const unreachable = connected ? '' : ', folder not reachable'
  return `${kind}, ${role}, ${place}${unreachable}, AI apps: ${settings.aiAppAccess}`
}

function syncRows(context: ReportContext): ReportRow[] {
  const { sources } = context
  // Numbered first and filtered afterwards, so that the labels match the "Libraries" section. If
  // Library 1 has no location and Library 2 has one, this lists Library 2 and doesn't renumber it.
  const shared = numberedLibraries(sources).filter(({ library }) => library.location !== null)
  const syncing = shared.length
  const { exists, needsKitConfirmation } = sources.identity()
  const { lastOkAt, lastFailedAt, lastFailure } = sources.syncPasses()
  return [
    [
      'Sync',
      syncing === 0 ? 'off' : `on for ${syncing} ${syncing === 1 ? 'library' : 'libraries'}`,
    ],
    ['Recovery kit made', yesOrNo(exists)],
    ['Recovery kit confirmed as saved', yesOrNo(exists && !needsKitConfirmation)],
    ['Last sync pass that worked', lastOkAt ?? 'none since it started'],
    [
      'Last sync pass that failed',
      lastFailedAt ? `${lastFailedAt} (${lastFailure})` : 'none since it started',
    ],
    ...shared.map(({ label, library }): ReportRow => [label, syncLine(library.id, context)]),
  ]
}

function syncLine(libraryId: string, { sources, redact }: ReportContext): string {
  // Caught for each library, so one whose state can't be read still gets its row and the others
  // keep theirs.
  try {
    const { state, member, primary, waitingForApproval, headVersion, issues } =
      sources.sync(libraryId)
    return [
      state,
      `member ${yesOrNo(member)}`,
      `primary owner ${yesOrNo(primary)}`,
      `waiting for approval ${yesOrNo(waitingForApproval)}`,
      `${deviceCount(libraryId, sources)} PCs`,
      `record version ${headVersion}`,
      issues.map(({ code, since }) => `${code} since ${since}`).join(', ') || 'no problems',
    ].join('; ')
  } catch (error) {
    return `not available: ${redact(error instanceof Error ? error.message : String(error))}`
  }
}

/**
 * Has its own try so that a failed count costs one word of the line; thrown on, it would make
 * syncLine give up the state and the issues as well.
 */
function deviceCount(libraryId: string, sources: DiagnosticsSources): string {
  try {
    return String(sources.syncDevices(libraryId))
  } catch {
    return 'unknown'
  }
}

async function connectedAppRows({ sources, libraryOpen }: ReportContext): Promise<ReportRow[]> {
  const { clients } = await sources.mcpClients()
  // The clients can be listed without a library, but the settings are read only while one is open.
  // Reading them regardless could cost the whole section.
  const access: ReportRow[] = libraryOpen
    ? [['Access for connected AI apps', sources.settings().externalAccess]]
    : []
  return [...access, ...Object.entries(clients).map(([id, { status }]): ReportRow => [id, status])]
}

function securityRows({ sources, redact }: ReportContext): ReportRow[] {
  // App Lock counts as on only if the setting is on and the lock is also configured; the setting
  // alone gives "off".
  const { appLockEnabled, autoLockMinutes } = sources.settings()
  const { frequency, folder, keep, lastBackupAt, lastError } = sources.backup()
  return [
    ['App Lock', onOrOff(appLockEnabled && sources.appLockConfigured())],
    ['Lock after', autoLockMinutes === null ? 'never' : `${autoLockMinutes} min`],
    ['Backups', `${frequency}, folder chosen ${yesOrNo(folder !== null)}, keep ${keep}`],
    ['Last backup', lastBackupAt ?? 'none'],
    ['Last backup problem', lastError === null ? 'none' : redact(lastError)],
  ]
}

function settingsRows({ sources }: ReportContext): ReportRow[] {
  const settings = sources.settings()
  // groupBy makes no key for a group without members, hence the empty defaults: with every feature
  // on, "false" is missing and the second row says "none".
  const { true: on = [], false: off = [] } = Object.groupBy(FEATURE_IDS, (id) =>
    isFeatureOn(settings.features, id) ? 'true' : 'false',
  )
  return [
    ['Features on', on.join(', ') || 'none'],
    ['Features off', off.join(', ') || 'none'],
    ['Install updates automatically', onOrOff(settings.autoInstallUpdates)],
    ['Spellcheck', onOrOff(settings.spellcheckEnabled)],
    ['Theme', settings.theme],
  ]
}

function logRows({ sources }: ReportContext): ReportRow[] {
  const logs = sources.logs()
  // Measured in bytes, not characters: a letter such as "é" is one character but two bytes in
  // UTF-8.
  const files = logs.map(({ name, text }) => `${name} (${formatSize(Buffer.byteLength(text))})`)
  // A final line break leaves an empty piece after it, which isn't a line: "a\nb\n" splits into
  // three pieces and counts as 2.
  const lines = logs.flatMap(({ text }) => text.split('\n')).filter((line) => line !== '')
  return [
    ['Files', files.join(', ') || 'none yet'],
    ['Lines', String(lines.length)],
    [
      'What it holds',
      'one line for each thing the app did (starting, updates, sync, AI requests, connected apps, errors), with counts, kinds, results and times; never names or text of prompts, blocks, variables or chats, and no keys or passwords',
    ],
  ]
}

/** A library keeps its number in every section. */
function numberedLibraries(sources: DiagnosticsSources): { label: string; library: Library }[] {
  const libraries = sources.libraries()
  const { personal = [], team = [] } = Object.groupBy(libraries, ({ kind }) => kind)
  // Personal libraries come first, then team ones, each group in the order of the source. The
  // number is only the position in this list, so sections agree as long as the source keeps its
  // order between calls.
  return [...personal, ...team].map((library, index) => ({
    label: `Library ${index + 1}`,
    library,
  }))
}

/**
 * Divides by 1024 until the number is below 1024 or TB is reached, dropping a unit each time.
 * 5,368,709,120 bytes become 5,242,880 KB, then 5,120 MB, then "5.0 GB"; 1,536 become "1.5 KB".
 */
export function formatSize(bytes: number | null): string {
  if (bytes === null || !Number.isFinite(bytes)) return 'unknown'
  if (bytes < 1024) return `${bytes} bytes`
  const units = ['KB', 'MB', 'GB', 'TB']
  let size = bytes / 1024
  while (size >= 1024 && units.length > 1) {
    size /= 1024
    units.shift()
  }
  return `${size.toFixed(1)} ${units[0]}`
}

/**
 * Shows the two largest units and rounds down. 93,784 seconds are 1,563 minutes, so 1 day and 26 %
 * 24 = 2 hours: "1 d 2 h". 5,400 seconds give "1 h 30 min", 59 give "0 min", and negative input
 * counts as 0.
 */
export function formatDuration(seconds: number): string {
  const minutes = Math.floor(Math.max(0, seconds) / 60)
  const [days, hours] = [Math.floor(minutes / 1440), Math.floor(minutes / 60) % 24]
  if (days > 0) return `${days} d ${hours} h`
  return hours > 0 ? `${hours} h ${minutes % 60} min` : `${minutes} min`
}

const yesOrNo = (value: boolean) => (value ? 'yes' : 'no')
const onOrOff = (value: boolean) => (value ? 'on' : 'off')
