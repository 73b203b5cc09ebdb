/**
 * What each problem that sync meets does beside its message: whether it turns the library's state
 * to "attention", and what the bell shows.
 */

import type { NotificationAction, NotificationItem } from '../../../shared/schemas/notifications.ts'

type IssueNotice = Pick<
  NotificationItem,
  'kind' | 'title' | 'guide' | 'guideAnchor' | 'guideLabel' | 'actions'
>

/** What the notice of some codes depends on. */
type IssueAbout = {
  detail: string | null
  /** It is about the personal library. */
  personal: boolean
  libraryName: string
}

type Issue = {
  attention: boolean
  /** Null where the bell stays silent. */
  notice: IssueNotice | null | ((about: IssueAbout) => IssueNotice)
}

const OPEN_LIBRARY: NotificationAction = { intent: 'open-library', label: 'Open library settings' }
const CHOOSE_FOLDER: NotificationAction = {
  intent: 'open-library',
  label: 'Choose the folder again',
}
const TRY_AGAIN = primary('sync-now', 'Try again')
const CHECK_FOR_UPDATES = primary('check-for-updates', 'Check for updates')
const REVIEW = primary('review-request', 'Review')
const REPLACE_KEYS = primary('replace-keys', 'Replace my keys')

const quiet: Issue = { attention: false, notice: null }
const ignored = info('Something in the library folder was ignored', 'security-overview')
const notApplied = info('A change wasn’t applied', 'team-libraries')
const notShared = info('Some changes weren’t shared', 'sync-problems')
const memberList = action('The member list needs the primary owner', 'sync-problems', [
  OPEN_LIBRARY,
])
const update = action('Update Brindlewick', 'sync-problems', [CHECK_FOR_UPDATES])

const ISSUES = {
  'join-request': { attention: true, notice: joinRequestNotice },
  vouch: {
    attention: true,
    notice: action('Is this your computer?', 'second-pc', [primary('review-vouch', 'Review')]),
  },
  'removal-share': {
    attention: true,
    notice: ({ detail }) =>
      action(
        detail === 'one-name'
          ? 'Check who the folder is shared with'
          : 'Remove them from the shared folder too',
        'remove-someone',
        [dismiss('Done')],
      ),
  },
  'key-pickup': {
    attention: false,
    notice: action('Waiting for computers to pick up the change', 'remove-someone', []),
  },

  // Gives the library a state of its own.
  offline: {
    attention: false,
    notice: action('Can’t reach the library folder', 'sync-problems', [TRY_AGAIN, CHOOSE_FOLDER]),
  },
  'read-only': {
    attention: false,
    notice: action('The library folder is read-only', 'sync-problems', [TRY_AGAIN]),
  },
  'folder-full': {
    attention: true,
    notice: action('The library folder is full', 'sync-problems', [TRY_AGAIN]),
  },
  'folder-emptied': {
    attention: true,
    notice: action('The library folder was empty', 'sync-problems', [dismiss('OK'), CHOOSE_FOLDER]),
  },
  'folder-mismatch': {
    attention: true,
    notice: action('This isn’t the library’s folder', 'sync-problems', [OPEN_LIBRARY]),
  },

  'two-libraries': {
    attention: true,
    notice: action('Two libraries are in one folder', 'sync-problems', [OPEN_LIBRARY]),
  },

  removed: { attention: true, notice: removedNotice },
  'new-kit-elsewhere': {
    attention: true,
    notice: action('A new recovery kit was made', 'lost-device', [
      dismiss('It was me'),
      { intent: 'open-library', label: 'Remove that computer' },
    ]),
  },
  clone: {
    attention: true,
    notice: action('Another copy of this computer is writing', 'sync-problems', [
      primary('rejoin', 'Re-join with this computer'),
    ]),
  },
  'keys-lost': {
    attention: true,
    notice: action('This computer has to join again', 'sync-problems', [
      primary('rejoin', 'Re-join with this computer'),
    ]),
  },
  stranded: { attention: true, notice: strandedNotice },
  'two-lists': {
    attention: true,
    notice: {
      ...action('Two lists of who is in a library', 'sync-problems', [
        primary('choose-list', 'Choose a list'),
      ]),
      guideAnchor: 'two-lists-of-who-is-in-a-library',
      guideLabel: 'What does this mean?',
    },
  },
  fork: {
    attention: true,
    notice: action('Two copies of a computer are writing', 'sync-problems', [OPEN_LIBRARY]),
  },
  'gap-overdue': {
    attention: true,
    notice: action('Changes from a computer haven’t arrived', 'sync-problems', [
      { intent: 'skip-gap', label: 'Remove that computer and skip them' },
      OPEN_LIBRARY,
    ]),
  },
  'record-own-fork': { attention: true, notice: memberList },
  'record-anchored': { attention: true, notice: memberList },

  rejected: { attention: true, notice: update },
  stuck: { attention: true, notice: update },
  'older-pcs': { attention: false, notice: olderPcsNotice },
  'newer-app': { attention: false, notice: newerAppNotice },

  'identity-reset': {
    attention: true,
    notice: action('Identity reset', 'lost-device', [dismiss('OK')]),
  },
  'replace-keys': {
    attention: false,
    notice: action('Replace your keys', 'lost-device', [REPLACE_KEYS]),
  },
  'lost-pc': { attention: true, notice: lostPcNotice },
  'doubtful-pc': { attention: true, notice: doubtfulPcNotice },
  'request-declined': { attention: false, notice: declinedNotice },
  'pc-left': {
    attention: false,
    notice: {
      ...action('A computer stopped syncing', 'second-pc', [dismiss('OK')]),
      guideAnchor: 'take-one-computer-off-your-personal-library',
      guideLabel: 'Take one computer off your personal library',
    },
  },

  'words-replaced': {
    attention: false,
    notice: action('Changed on two computers at once', 'sync-problems', [
      dismiss('OK'),
      // The replaced words are nowhere else.
      { intent: 'copy-words', label: 'Copy' },
    ]),
  },
  'same-name': {
    attention: false,
    notice: action('Two variables have one name', 'variables', [
      primary('open-variables', 'Open variables'),
    ]),
  },
  clock: { attention: false, notice: info('A computer’s clock looks wrong', 'sync-problems') },
  'not-allowed': { attention: false, notice: notApplied },
  'id-collision': { attention: false, notice: notApplied },
  'cut-off': { attention: false, notice: cutOffNotice },
  'left-out': {
    attention: false,
    notice: action('Changes came after a removal', 'remove-someone', [
      primary('take-left-out', 'Take them in'),
      { intent: 'dismiss-issue', label: 'Leave them out' },
    ]),
  },
  'not-shared': { attention: false, notice: notShared },
  'too-large': { attention: false, notice: notShared },
  damaged: { attention: false, notice: notShared },
  'page-limit': { attention: false, notice: info('Paused until tomorrow', 'sync-problems') },
  'unexpected-files': {
    attention: false,
    notice: info('Unexpected files in the library folder', 'sync-problems'),
  },

  altered: { attention: true, notice: ignored },
  'unknown-signer': { attention: false, notice: ignored },
  'record-invalid': { attention: false, notice: ignored },
  'record-unauthorised': { attention: false, notice: ignored },
  'record-fork': { attention: true, notice: ignored },
  'record-decoy': { attention: false, notice: ignored },
  'record-missing': { attention: false, notice: ignored },
  'record-own-missing': { attention: false, notice: ignored },
  'record-abandoned': { attention: false, notice: ignored },
  'library-decoy': { attention: false, notice: ignored },
  oversized: { attention: false, notice: ignored },
  'too-many-requests': { attention: false, notice: ignored },

  // The library's settings offer to choose again.
  'list-chosen': quiet,

  // These only show that the library is still syncing.
  gap: quiet,
  'waiting-for-cloud': quiet,
  'record-waiting': quiet,
} satisfies Record<string, Issue>

export type IssueCode = keyof typeof ISSUES

/** These tell of something that is over, or that nobody can change: after a while all have seen them. */
export const PASSING_ISSUES: ReadonlySet<string> = new Set<IssueCode>([
  'identity-reset',
  'key-pickup',
  'clock',
  'not-allowed',
  'id-collision',
  'record-invalid',
  'record-unauthorised',
  'record-fork',
  'record-decoy',
  'record-missing',
  'record-own-missing',
  'record-abandoned',
  'library-decoy',
])

/**
 * They tell of files and changes that are passed over. A folder may hold any number of those, so only some
 * are kept in mind, and what they say is told once.
 */
export const COUNTLESS_ISSUES: ReadonlySet<string> = new Set(
  Object.entries<Issue>(ISSUES)
    .filter(([, { notice }]) => notice === ignored || notice === notApplied)
    .map(([code]) => code),
)

/** Null when the bell shows nothing. A code of a newer version still shows that there is something. */
export function issueNotice(code: string, about: IssueAbout): IssueNotice | null {
  if (!isIssueCode(code)) return info('Library notice', 'sync-problems')
  const { notice }: Issue = ISSUES[code]
  return typeof notice === 'function' ? notice(about) : notice
}

export function needsAttention(code: string): boolean {
  return isIssueCode(code) && ISSUES[code].attention
}

/** Each has a button of its own, or is about somebody whom the person has to decide on. */
export function needsOwnAnswer(code: string): boolean {
  return OWN_ANSWERS.has(code)
}

const OWN_ANSWERS: ReadonlySet<string> = new Set<IssueCode>([
  'join-request',
  'vouch',
  'removal-share',
  'gap-overdue',
  'left-out',
  'new-kit-elsewhere',
  'lost-pc',
  'doubtful-pc',
])

function isIssueCode(code: string): code is IssueCode {
  return Object.hasOwn(ISSUES, code)
}

/** The detail says how the request was judged. */
function joinRequestNotice({ detail, personal }: IssueAbout): IssueNotice {
  switch (detail) {
    case 'new-member':
      return action('Someone asked to join', 'approve-device', [REVIEW])
    case 'attach':
      return action('A member’s new computer asked to join', 'approve-device', [REVIEW])
    case 'reset':
      return action('Identity reset request', 'lost-device', [REVIEW])
    case 'new-kit':
      return action('A member made a new recovery kit', 'recovery-kit', [REVIEW])
    case 'waiting-for-voucher': {
      const title = personal ? 'Is this your computer?' : 'A computer is waiting to be confirmed'
      return action(title, 'second-pc', [REVIEW])
    }
    default:
      return action('A request to join didn’t check out', 'approve-device', [
        primary('decline-request', 'Ignore it'),
      ])
  }
}

/** The personal library always stays: the ways out are to join again, or to stop syncing it here. */
function removedNotice({ personal, detail }: IssueAbout): IssueNotice {
  const takeOff = { intent: 'remove-library', label: 'Take it off this computer' }
  const joinAgain = { intent: 'join-personal', label: 'Join again' }
  const notice = action(
    'You no longer have access to this library',
    'team-libraries',
    personal ? [OPEN_LIBRARY, joinAgain] : [takeOff],
  )
  if (detail !== 'own') return notice
  return {
    ...notice,
    guide: 'lost-device',
    guideAnchor: 'somebody-else-has-removed-your-computer',
    guideLabel: 'What if it wasn’t me?',
  }
}

function cutOffNotice({ personal }: IssueAbout): IssueNotice {
  const title = 'Some changes weren’t shared'
  if (personal) return info(title, 'remove-someone')
  return action(title, 'remove-someone', [primary('copy-unshared', 'Copy to my library')])
}

/** What only others have called lost may be with its person. */
function lostPcNotice({ detail }: IssueAbout): IssueNotice {
  return action('A lost computer is still in a library', 'lost-device', [
    detail === 'replace-keys' ? REPLACE_KEYS : OPEN_LIBRARY,
    ...(detail === 'others' ? [{ intent: 'dismiss-issue', label: 'It isn’t lost' }] : []),
  ])
}

/** To re-sync is to follow whoever has made the new keys. */
function strandedNotice({ detail }: IssueAbout): IssueNotice {
  if (detail !== 'new-keys') {
    const resync = primary('resync', 'Re-sync')
    return action('This computer needs to re-sync a library', 'sync-problems', [resync])
  }
  return action('A new recovery kit was made', 'lost-device', [
    { intent: 'open-library', label: 'Remove that computer' },
    { intent: 'resync', label: 'It was me: re-sync' },
  ])
}

/** Only in a library of their own can the person remove it. */
function doubtfulPcNotice({ detail }: IssueAbout): IssueNotice {
  const remove = { intent: 'open-library', label: 'Remove that computer' }
  return {
    ...action('Is this your computer?', 'lost-device', [
      { intent: 'dismiss-issue', label: 'It’s mine' },
      ...(detail === 'own' ? [remove] : []),
    ]),
    guideAnchor: 'is-this-your-computer-after-a-theft',
    guideLabel: 'What does this mean?',
  }
}

function declinedNotice({ personal }: IssueAbout): IssueNotice {
  const askAgain = { intent: 'join-personal', label: 'Ask again' }
  const title = 'Your request was declined'
  if (personal) return action(title, 'second-pc', [dismiss('OK'), askAgain])
  return {
    ...action(title, 'approve-device', [dismiss('OK')]),
    guideAnchor: 'your-request-was-declined',
    guideLabel: 'What can I do?',
  }
}

function olderPcsNotice({ detail }: IssueAbout): IssueNotice {
  const title =
    detail === 'several'
      ? 'Some computers are on an older Brindlewick'
      : 'A computer is on an older Brindlewick'
  return {
    ...info(title, 'sync-problems'),
    guideAnchor: 'a-computer-is-on-an-older-brindlewick',
    guideLabel: 'What does this mean?',
  }
}

function newerAppNotice({ personal, libraryName }: IssueAbout): IssueNotice {
  const library = personal ? 'your personal library' : libraryName
  return {
    ...action(`A newer Brindlewick is in use in ${library}`, 'sync-problems', [CHECK_FOR_UPDATES]),
    guideAnchor: 'a-newer-brindlewick-is-in-use',
    guideLabel: 'What does this mean?',
  }
}

function action(title: string, guide: string, actions: NotificationAction[]): IssueNotice {
  return { kind: 'action', title, guide, actions }
}

function info(title: string, guide: string): IssueNotice {
  return { kind: 'info', title, guide, actions: [] }
}

function primary(intent: string, label: string): NotificationAction {
  return { intent, label, primary: true }
}

function dismiss(label: string): NotificationAction {
  return primary('dismiss-issue', label)
}
