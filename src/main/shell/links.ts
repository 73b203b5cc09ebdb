import { currentOpener } from '../../platform/opener.ts'

/** What may be handed to the system: any other scheme could start a program or read a file. */
const OPENABLE_PROTOCOLS = ['http:', 'https:', 'mailto:']

export function isOpenableExternalUrl(address: string): boolean {
  return OPENABLE_PROTOCOLS.includes(URL.parse(address)?.protocol ?? '')
}

/** Opens an address outside the application; one that may not be opened is dropped. */
export function openExternalLink(address: string) {
  if (isOpenableExternalUrl(address)) void currentOpener().openExternal(address)
}
