/** Messages to support, written in the person's own mail service. */

import { SUPPORT_EMAIL } from './addresses.ts'

/** `app` is the mail program of this computer. */
export const EMAIL_SERVICES = ['gmail', 'outlook', 'yahoo', 'app'] as const
export type EmailServiceId = (typeof EMAIL_SERVICES)[number]

/**
 * The strict comparison with each listed id makes this safe to call with any value: null, a number
 * or an unlisted string gives false.
 */
export function isEmailServiceId(value: unknown): value is EmailServiceId {
  return EMAIL_SERVICES.some((service) => service === value)
}

function supportEmailMessage(
  version: string,
  fileName: string | null,
): { subject: string; body: string } {
  // Joined by line feeds, the empty strings become blank lines, and the pair after the question
  // leaves room to type an answer. A null or empty `fileName` picks the sentence about a file that
  // the person saved.
  const lines = [
    'Hello,',
    '',
    'What happened, and what were you doing when it happened?',
    '',
    '',
    fileName
      ? dragFileSentence(fileName)
      : 'Please attach the diagnostics file you saved from Brindlewick (its name starts with brindlewick-diagnostics).',
  ]
  return { subject: `Brindlewick diagnostics (${version})`, body: `${lines.join('\n')}\n` }
}

function dragFileSentence(fileName: string): string {
  return `Drag the file ${fileName} from the folder into your email.`
}

/** The address that opens a new message to support in the given service. */
export function supportEmailUrl(
  service: EmailServiceId,
  version: string,
  fileName: string | null,
): string {
  const message = supportEmailMessage(version, fileName)
  // Encoded apart from the URL around it, so that a `&`, `#` or line feed in the text can't end
  // the parameter early. Spaces become `%20` and not `+`, which a `mailto:` address would show as
  // a plus sign.
  const subject = encodeURIComponent(message.subject)
  const body = encodeURIComponent(message.body)
  const query = `to=${SUPPORT_EMAIL}&subject=${subject}&body=${body}`
  // Outlook and Yahoo share `query`, Gmail takes the subject as `su`, and `mailto:` has the
  // address before the `?`. There is no default, so an id added to `EMAIL_SERVICES` needs a case
  // here.
  switch (service) {
    case 'gmail':
      return `https://mail.google.com/mail/?view=cm&fs=1&to=${SUPPORT_EMAIL}&su=${subject}&body=${body}`
    case 'outlook':
      return `https://outlook.live.com/mail/0/deeplink/compose?${query}`
    case 'yahoo':
      return `https://compose.mail.yahoo.com/?${query}`
    case 'app':
      return `mailto:${SUPPORT_EMAIL}?subject=${subject}&body=${body}`
  }
}
