/*
 * Turns what is known of updates, connected AI apps and local models into items for the bell. Each
 * builder fills in only its own part, and the helper at the end adds the fields that are the same
 * for all of them. Ids and times come from the state passed in, not from the clock, so the same
 * state gives the same item however often it is worked out.
 */
import type { NotificationAction, NotificationItem } from '../../shared/schemas/notifications.ts'
import { listWords } from '../../shared/text/listWords.ts'
import { aiAppName, isClaudeDesktop } from './aiAppNames.ts'
import type { AppNoticesState, NewModel, OldAiApp } from './noticeState.ts'

/**
 * One object shared by many items, here and in the window's notices, so it must not be changed in
 * place.
 */
export const DISMISS: NotificationAction = { intent: 'dismiss-notice', label: 'Dismiss' }

export function whatsNewNotice({
  version,
  since,
}: NonNullable<AppNoticesState['whatsNew']>): NotificationItem {
  return notice({
    id: `whats-new:${version}`,
    source: 'whats-new',
    code: 'whats-new',
    title: 'Brindlewick has been updated',
    message:
      "See what's new in this version, and anything to do before you use it, such as updating an AI app you've connected.",
    createdAt: since,
    guide: null,
    actions: [{ intent: 'open-whats-new', label: "See what's new", primary: true }, DISMISS],
  })
}

export function oldToolsNotice(key: string, app: OldAiApp): NotificationItem {
  return notice({
    id: `ai-app-tools:${key}`,
    source: 'ai-apps',
    code: 'ai-app-old-tools',
    createdAt: app.since,
    guide: 'connect-ai-agent',
    ...oldToolsAdvice(app.client),
  })
}

/**
 * Claude Desktop is asked about first: if it went by its name like the others, it would be told to
 * restart, which doesn't bring it the new tools. An app without a known name gets words that cover
 * both cases.
 */
function oldToolsAdvice(
  client: string | null,
): Pick<NotificationItem, 'title' | 'message' | 'actions'> {
  const name = aiAppName(client)
  if (isClaudeDesktop(client)) {
    return {
      title: 'Install the Brindlewick extension in Claude Desktop again',
      message:
        "Claude Desktop is using an older copy of Brindlewick's tools, so it doesn't have the newest ones. Restarting Claude Desktop isn't enough. Click Install again, then Add next to Claude Desktop.",
      actions: [installAction('Install again'), DISMISS],
    }
  }
  if (name !== null) {
    return {
      title: `Restart ${name} to get Brindlewick's new tools`,
      message: `${name} is still using an older copy of Brindlewick's tools. Close ${name} completely and open it again.`,
      actions: [DISMISS],
    }
  }
  return {
    title: 'An AI app is using older Brindlewick tools',
    message:
      "An AI app connected to Brindlewick doesn't have its newest tools. If it's Claude Desktop, install the Brindlewick extension again. Restart any other AI app, such as Cursor or Claude Code.",
    actions: [installAction('Install in Claude Desktop'), DISMISS],
  }
}

/**
 * A const, so oldToolsAdvice above can call it only once this module has loaded.
 */
const installAction = (label: string): NotificationAction => ({
  intent: 'reinstall-claude-desktop',
  label,
  primary: true,
})

export function newModelsNotice(models: readonly NewModel[]): NotificationItem {
  // The last model counts as the newest, so the list has to come oldest first. With times 2026-01
  // and 2026-03 the id ends in 2026-03, and a later model gives another id.
  const latest = models.at(-1)?.since ?? ''
  const names = listWords(models.map(({ displayName }) => displayName))
  const [title, offer] =
    models.length === 1
      ? [
          "There's a new local model you can try",
          "is now on offer. If you'd like to try it, download it",
        ]
      : [
          'There are new local models you can try',
          "are now on offer. If you'd like to try one, download it",
        ]
  return notice({
    id: `new-local-models:${latest}`,
    source: 'local-model',
    code: 'new-local-model',
    title,
    message: `${names} ${offer} in Settings → AI & connected apps. Brindlewick keeps one local model on your computer at a time.`,
    createdAt: latest,
    guide: 'local-model',
    actions: [{ intent: 'open-local-models', label: 'See local models', primary: true }, DISMISS],
  })
}

type OwnPart = Omit<NotificationItem, 'kind' | 'libraryId' | 'libraryName' | 'data'>

function notice(part: OwnPart): NotificationItem {
  // The fixed fields come after the spread, so they win over anything that a part brings along.
  return { ...part, kind: 'action', libraryId: null, libraryName: null, data: { notice: part.id } }
}
